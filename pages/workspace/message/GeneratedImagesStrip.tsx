import { Image } from 'lucide-react';
import { useMemo } from 'react';
import { isImagePath } from '../../../shared/fileKinds';
import { baseName } from '../../../shared/paths';
import type { GeneratedImageFile, RunEvent } from '../../../shared/records/runEvent';
import { Icon } from '../../kit/Icon';
import style from '../../reading/images.module.css';
import { useProjectImage } from '../../reading/ProjectImage';
import { changesOf } from '../../stores/fileChanges';
import { extractImagePaths, formatByteSize, imagePathKey } from './imagePaths';

/** Every picture that a reply has made or names, each once. */
function collectImages(text: string, events: readonly RunEvent[]): GeneratedImageFile[] {
  const images = new Map<string, GeneratedImageFile>();
  for (const event of events) {
    if (event.type !== 'generated-image') continue;
    for (const file of event.files) images.set(imagePathKey(file.path), file);
  }
  const changed = changesOf(events)
    .filter(({ action }) => action !== 'delete')
    .map(({ path }) => path);
  for (const path of [...changed.filter(isImagePath), ...extractImagePaths(text)]) {
    const key = imagePathKey(path);
    if (!images.has(key)) images.set(key, { path, name: baseName(path) });
  }
  return [...images.values()];
}

function ImageTile({
  projectId,
  image,
  onOpen,
}: {
  readonly projectId: string;
  readonly image: GeneratedImageFile;
  readonly onOpen: (path: string) => void;
}) {
  const { path, name, mimeType, sizeBytes } = image;
  const { url } = useProjectImage(projectId, path);
  const type = mimeType?.split('/')[1]?.toUpperCase();
  const details = [type, formatByteSize(sizeBytes)].filter(Boolean).join(' · ') || '图片文件';
  return (
    <button
      type="button"
      className={style.tile}
      title={`在右侧预览 ${path}`}
      onClick={() => onOpen(path)}
    >
      <span className={style.thumb}>
        {url ? <img src={url} alt="" /> : <Icon of={Image} size={24} />}
      </span>
      <span className="cut">{name}</span>
      <small className="faint">{details}</small>
    </button>
  );
}

/** The pictures of a reply, in a row below it. */
export function GeneratedImagesStrip({
  text,
  events,
  projectId,
  onOpenFile,
}: {
  readonly text: string;
  readonly events: readonly RunEvent[];
  readonly projectId: string;
  readonly onOpenFile: (path: string) => void;
}) {
  const images = useMemo(() => collectImages(text, events), [text, events]);
  if (images.length === 0) return null;
  return (
    <section className={style.strip} aria-label="生成的图片文件">
      <p className="faint">已生成 {images.length} 个图片文件</p>
      <div>
        {images.map((image) => (
          <ImageTile key={image.path} projectId={projectId} image={image} onOpen={onOpenFile} />
        ))}
      </div>
    </section>
  );
}
