import { classes } from './classes';

/** Why something did not work; nothing as long as it does. */
export const FormError = ({
  children,
  className,
}: {
  readonly children?: string | null;
  readonly className?: string;
}) =>
  children && (
    <p className={classes('form-error', className)} role="alert">
      {children}
    </p>
  );
