import { ImageOff } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Icon } from '../kit/Icon';
import style from './images.module.css';
import { readPicture } from './readPicture';

type Reading = { readonly key: string; readonly url?: string; readonly hasFailed?: boolean };

/**
 * The picture as a data address; an answer for an earlier path is dropped. With a new revision it is
 * read again, and stands until then.
 */
export function useProjectImage(
  projectId: string,
  path: string | undefined,
  revision?: string,
): Reading {
  const key = `${projectId}:${path}`;
  const [reading, setReading] = useState<Reading>({ key });
  // biome-ignore lint/correctness/useExhaustiveDependencies: a revision is another picture.
  useEffect(() => {
    if (!path) return;
    let isWanted = true;
    const settle = (result: Omit<Reading, 'key'>) => isWanted && setReading({ key, ...result });
    readPicture(projectId, path)
      .then((url) => settle({ url }))
      .catch(() => settle({ hasFailed: true }));
    return () => {
      isWanted = false;
    };
  }, [projectId, path, key, revision]);
  return reading.key === key ? reading : { key };
}

/** A picture of the project in the thread. */
export function ProjectImage({
  projectId,
  path,
  alt = '',
  caption,
}: {
  readonly projectId: string;
  readonly path: string;
  readonly alt?: string;
  readonly caption?: string;
}) {
  const { url, hasFailed } = useProjectImage(projectId, path);
  if (hasFailed) {
    return (
      <p className={style.missing}>
        <Icon of={ImageOff} size={14} />
        {caption ? `无法预览图片：${path}` : '无法预览图片'}
      </p>
    );
  }
  return (
    <figure className={style.figure}>
      {url ? <img src={url} alt={alt} /> : <div className={`skeleton ${style.loading}`} />}
      {caption && <figcaption>{caption}</figcaption>}
    </figure>
  );
}
