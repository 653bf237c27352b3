import { bridge } from '../../bridge/bridge';
import { resolveHtmlAssetPath } from '../../reading/document/assetPaths';
import { COLUMN_BYTES } from '../../reading/readPicture';

/** The address under which the page can show a picture that a document names. */
export async function documentImageUrl(
  projectId: string,
  documentPath: string,
  reference: string,
): Promise<string> {
  const path = resolveHtmlAssetPath(documentPath, reference);
  if (!path) return reference;
  return bridge.readImageDataUrl(projectId, path, COLUMN_BYTES).catch(() => reference);
}
