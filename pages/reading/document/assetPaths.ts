import { decoded } from '../../../shared/addresses';
import { pathParts, withSlashes } from '../../../shared/paths';
import { isExternalUrl } from './addresses';

const DRIVE = /^[a-z]:\//i;

/**
 * The path under which the host finds what a document refers to; nothing for what lies on the web.
 * A leading slash counts from the top of the project.
 */
export function resolveHtmlAssetPath(documentPath: string, reference: string): string | undefined {
  const target = reference.trim().replace(/&amp;/gi, '&');
  if (!target || isExternalUrl(target)) return undefined;
  if (/^file:/i.test(target)) {
    const url = URL.parse(target);
    return url ? decoded(url.pathname).replace(/^\/+(?=[a-z]:)/i, '') : undefined;
  }
  const [cut = ''] = target.split(/[?#]/);
  const path = decoded(withSlashes(cut));
  if (DRIVE.test(path)) return path;
  if (path.startsWith('/')) return path.replace(/^\/+/, '');
  return [...pathParts(documentPath).slice(0, -1), path].join('/');
}
