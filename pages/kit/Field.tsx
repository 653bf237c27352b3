import type { ComponentProps } from 'react';
import { classes } from './classes';

/** One line of text in a form, under its name. */
export function Field({
  label,
  className,
  ...input
}: ComponentProps<'input'> & { readonly label: string }) {
  return (
    <label className={classes('form-row', className)}>
      <span className="form-label">{label}</span>
      <input className="input" autoComplete="off" spellCheck={false} {...input} />
    </label>
  );
}
