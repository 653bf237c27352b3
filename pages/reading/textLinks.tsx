import type { Components } from 'react-markdown';
import { FileLink } from './FileLink';
import { isWebAddress, resolveProjectFileLink } from './fileLinks';

/**
 * Sets the links of a text that the agent wrote: to the documents beside it, and to the web. What leads
 * to neither is plain text.
 * @param path is where the text stands
 */
export const textLinks = (
  path: string,
  open?: (path: string) => void,
  className?: string,
): Components => ({
  a: ({ href = '', children }) => {
    const target = open && resolveProjectFileLink(path, href);
    if (target) {
      return (
        <FileLink className={className} path={target} onOpen={open}>
          {children}
        </FileLink>
      );
    }
    if (!isWebAddress(href)) return children;
    return (
      <a href={href} target="_blank" rel="noreferrer">
        {children}
      </a>
    );
  },
  img: () => null,
});
