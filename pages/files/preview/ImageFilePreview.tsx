import { ImageOff } from 'lucide-react';
import { useEffect, useState } from 'react';
import { imageTypeLabel } from '../../../shared/fileKinds';
import { Icon } from '../../kit/Icon';
import { PathName } from '../../kit/PathName';
import { readPicture } from '../../reading/readPicture';
import { errorText } from '../../stores/errorText';
import style from './preview.module.css';

type Picture = { readonly url?: string; readonly error?: string };

/** One picture of the project, never larger than it is. */
export function ImageFilePreview({
  filePath,
  projectId,
}: {
  readonly filePath: string;
  readonly projectId: string;
}) {
  const [{ url, error }, setPicture] = useState<Picture>({});
  useEffect(() => {
    let isWanted = true;
    const show = (picture: Picture) => isWanted && setPicture(picture);
    setPicture({});
    readPicture(projectId, filePath)
      .then((read) => show({ url: read }))
      .catch((reason) => show({ error: errorText(reason) }));
    return () => {
      isWanted = false;
    };
  }, [projectId, filePath]);

  if (error !== undefined) {
    return (
      <div className={`empty ${style.refused}`} role="alert">
        <Icon of={ImageOff} size={24} />
        <b>无法预览图片</b>
        <p>{error}</p>
      </div>
    );
  }
  return (
    <figure className={style.picture}>
      <div>
        {url ? <img src={url} alt={filePath} /> : <div className={`skeleton ${style.loading}`} />}
      </div>
      <figcaption>
        <PathName path={filePath} />
        <span>{imageTypeLabel(filePath)}</span>
      </figcaption>
    </figure>
  );
}
