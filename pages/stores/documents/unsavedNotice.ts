import { errorText } from '../errorText';
import { toast } from '../toastStore';

/** The notice that stands for each document, until it is saved after all. */
const notices = new Map<string, number>();

export function dismissUnsaved(path: string): void {
  toast.dismiss(notices.get(path) ?? 0);
  notices.delete(path);
}

/** Whether it was said since a document was last saved. Its author may have read and closed it. */
export const isToldUnsaved = (path: string): boolean => notices.has(path);

/** Says once for each document that it could not be saved, and why. Many may share one name. */
export function tellUnsaved(path: string, error: unknown, consolation = ''): void {
  dismissUnsaved(path);
  const text = `「${path}」没有保存${consolation}：${errorText(error)}`;
  notices.set(path, toast.error(text, 0));
}
