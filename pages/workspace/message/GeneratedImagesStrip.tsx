import { Image } from 'lucide-react';
import { use, useEffect, useMemo, useState } from 'react';
import type { GeneratedImageFile, RunEvent } from '../../../shared/records/runEvent';
import { Icon } from '../../kit/Icon';
import { resolveProjectLink } from '../../reading/fileLinks';
import { FileLinksContext } from '../../reading/fileLinksContext';
import style from '../../reading/images.module.css';
import { readPicture } from '../../reading/readPicture';
import { formatByteSize } from './imagePaths';
import { collectImages } from './replyImages';

/** A tile is small, and a run may have moved hundreds of pictures. */
const TILE_BYTES = 64 * 1024;

/** The pictures as data addresses, by path; null for one that cannot be read. */
function useImages(projectId: string, files: readonly GeneratedImageFile[]) {
  const [images, setImages] = useState<Readonly<Record<string, string | null>>>({});
  const paths = files.map(({ path }) => path).join('\n');
  useEffect(() => {
    let isWanted = true;
    for (const path of paths.split('\n').filter(Boolean)) {
      const settle = (image: string | null) =>
        isWanted && setImages((others) => ({ ...others, [path]: image }));
      readPicture(projectId, path, TILE_BYTES).then(settle, () => settle(null));
    }
    return () => {
      isWanted = false;
    };
  }, [projectId, paths]);
  return images;
}

function ImageTile({
  file: { path, name, mimeType, sizeBytes },
  image,
  onOpen,
}: {
  readonly file: GeneratedImageFile;
  readonly image?: string | null;
  readonly onOpen: (path: string) => void;
}) {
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
        {image ? <img src={image} alt="" /> : <Icon of={Image} size={24} />}
      </span>
      <span className="cut">{name}</span>
      <small className="faint">{details}</small>
    </button>
  );
}

/** The pictures of a reply that can be read, in rows below it: what its run has made, and others. */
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
  const links = use(FileLinksContext);
  const { made, named } = useMemo(() => collectImages(text, events), [text, events]);
  const images = useImages(projectId, [...made, ...named]);
  // What is sure to be there has its place at once: nothing moves when it has been read.
  const isListed = ({ path }: GeneratedImageFile) =>
    links !== null && resolveProjectLink(links.aliases, path) !== undefined;
  const isRead = ({ path }: GeneratedImageFile) => Boolean(images[path]);
  const isMissing = ({ path }: GeneratedImageFile) => images[path] === null;
  const row = (label: string, title: string, files: readonly GeneratedImageFile[]) =>
    files.length > 0 && (
      <section className={style.strip} aria-label={label}>
        <p className="faint">{title}</p>
        <div>
          {files.map((file) => (
            <ImageTile key={file.path} file={file} image={images[file.path]} onOpen={onOpenFile} />
          ))}
        </div>
      </section>
    );
  const written = made.filter((file) => !isMissing(file));
  const others = named.filter((file) => isRead(file) || (isListed(file) && !isMissing(file)));
  return (
    <>
      {row('生成的图片文件', `已生成 ${written.length} 个图片文件`, written)}
      {row('提到的图片文件', '提到的图片', others)}
    </>
  );
}
