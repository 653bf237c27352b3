import { useState } from 'react';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import { useProjectImage } from '../ProjectImage';
import { isExternalUrl } from './addresses';
import { resolveHtmlAssetPath } from './assetPaths';

/** A picture of a document: the project's own are named relative to the document's folder. */
export function DocumentImage({
  reference,
  alt,
  documentPath,
}: {
  readonly reference: string;
  readonly alt: string;
  readonly documentPath: string;
}) {
  const projectId = useWorkspaceStore(({ selectedProjectId }) => selectedProjectId) ?? '';
  const path = resolveHtmlAssetPath(documentPath, reference);
  const { url, hasFailed } = useProjectImage(projectId, path);
  const [unreachable, setUnreachable] = useState<string>();
  const isUnreachable = unreachable === reference;
  if (isExternalUrl(reference) && !isUnreachable) {
    return <img src={reference} alt={alt} onError={() => setUnreachable(reference)} />;
  }
  if (url) return <img src={url} alt={alt} />;
  if (!hasFailed && !isUnreachable) return null;
  return <span className="fine">无法预览图片：{path ?? (alt || reference)}</span>;
}
