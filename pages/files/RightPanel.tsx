/** The sheet beside the conversation: what its active tab holds. */
export function RightPanel({ panelWidth: _panelWidth }: { readonly panelWidth: number }) {
  return <div className="empty">还没有打开的文件。</div>;
}
