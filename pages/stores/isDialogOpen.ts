/** Whether a dialog covers the window. */
export const isDialogOpen = (): boolean =>
  document.querySelector('.scrim[data-state="open"]') !== null;
