import { bridge } from '../bridge/bridge';

/** Whether the page can show a picture; for one that it cannot it would draw a broken sign. */
const isShowable = (url: string): Promise<boolean> =>
  new Promise((answer) => {
    const picture = new Image();
    picture.onload = () => answer(true);
    picture.onerror = () => answer(false);
    picture.src = url;
  });

/** Enough for the column of a text, which may show hundreds. */
const COLUMN_BYTES = 512 * 1024;

/** Reads a picture of a work, whose address names it too. Fails for a damaged file as for one that is not there. */
export async function readPicture(projectId: string, path: string, budget = COLUMN_BYTES) {
  const url = await bridge.readImageDataUrl(projectId, path, budget);
  if (!(await isShowable(url))) throw new Error('图片已损坏，或者不是图片。');
  const [work, file] = [projectId, path].map(encodeURIComponent);
  return url.replace(';', `;work=${work};file=${file};`);
}
