/** What is on its way to the next message of a conversation: a picture takes a moment to be read. */
const underWay = new Map<Promise<boolean>, string>();

/** Lets the messages of the conversation wait for an attachment, which answers whether it has come. */
export async function attaching(key: string, attachment: Promise<boolean>): Promise<void> {
  underWay.set(attachment, key);
  await attachment.finally(() => underWay.delete(attachment));
}

/** Whether everything has come that was attached there so far. */
export async function allAttached(key: string): Promise<boolean> {
  const awaited = [...underWay].filter(([, place]) => place === key);
  return (await Promise.all(awaited.map(([attachment]) => attachment))).every((hasCome) => hasCome);
}
