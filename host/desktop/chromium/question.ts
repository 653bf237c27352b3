/** The event object of a listener that may say no. */
export function question<T extends object>(details: T) {
  const event = { ...details, defaultPrevented: false, preventDefault: () => {} };
  event.preventDefault = () => {
    event.defaultPrevented = true;
  };
  return event;
}
