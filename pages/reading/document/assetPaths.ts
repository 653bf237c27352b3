import { decoded } from '../../../shared/addresses';
import { isAbsolutePath, pathParts, withSlashes } from '../../../shared/paths';
import { pathOfFileAddress } from '../fileLinks';
import { isExternalUrl } from './addresses';

/**
 * The path under which the host finds what a document refers to; nothing for what lies on the web.
 * A leading slash counts from the top of the project.
 */
export function resolveHtmlAssetPath(documentPath: string, reference: string): string | undefined {
  const target = reference.trim().replace(/&amp;/gi, '&');
  if (!target || isExternalUrl(target)) return undefined;
  if (/^file:/i.test(target)) return pathOfFileAddress(target);
  const path = decoded(withSlashes(target.replace(/[?#].*$/s, '')));
  if (isAbsolutePath(path)) return path.replace(/^\/+/, '');
  return [...pathParts(documentPath).slice(0, -1), path].join('/');
}
