import { resolveHtmlAssetPath } from '../../reading/document/assetPaths';
import { readPicture } from '../../reading/readPicture';

/** The address under which the page can show a picture that a document names. */
export async function documentImageUrl(
  projectId: string,
  documentPath: string,
  reference: string,
): Promise<string> {
  const path = resolveHtmlAssetPath(documentPath, reference);
  if (!path) return reference;
  return readPicture(projectId, path).catch(() => reference);
}
