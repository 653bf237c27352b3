/** Browsers that keep the clipboard from pages still copy what is selected. */
export function copySelectedText(text: string): boolean {
  const area = document.createElement('textarea');
  area.value = text;
  area.readOnly = true;
  area.style.cssText = 'position:fixed;left:-9999px';
  document.body.append(area);
  const focused = document.activeElement;
  area.focus();
  area.select();
  const isCopied = document.execCommand('copy');
  area.remove();
  if (focused instanceof HTMLElement) focused.focus({ preventScroll: true });
  return isCopied;
}

export async function copyTextToClipboard(text: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
  } catch {
    if (!copySelectedText(text)) throw new Error('当前环境不允许写入剪贴板。');
  }
}
