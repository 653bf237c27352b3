import { useWorkspaceStore } from '../../stores/workspaceStore';
import { ProjectImage } from '../../workspace/message/ProjectImage';
import { isExternalUrl } from '../addresses';
import { resolveHtmlAssetPath } from '../preview/assetPaths';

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
  const projectId = useWorkspaceStore(({ selectedProjectId }) => selectedProjectId);
  const path = resolveHtmlAssetPath(documentPath, reference);
  if (projectId && path) return <ProjectImage projectId={projectId} path={path} alt={alt} />;
  return isExternalUrl(reference) ? <img src={reference} alt={alt} /> : null;
}
