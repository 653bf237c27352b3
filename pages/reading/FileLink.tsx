import type { ComponentProps } from 'react';
import { projectFileHref } from './fileLinks';

interface FileLinkProps extends ComponentProps<'a'> {
  readonly path: string;
  readonly onOpen: (path: string) => void;
}

/**
 * Opens a file from the middle of a sentence. A button there would not break with its lines, and a full
 * stop behind it could begin the next one.
 */
export const FileLink = ({ path, onOpen, ...link }: FileLinkProps) => (
  <a
    {...link}
    href={projectFileHref(path)}
    draggable={false}
    onClick={(event) => {
      event.preventDefault();
      onOpen(path);
    }}
    // The middle button would open it in another window, which can show no file.
    onAuxClick={(event) => event.preventDefault()}
  />
);
