/** What is on its way to the next message: a picture takes a moment to be read and made smaller. */
const underWay = new Set<Promise<boolean>>();

/** Lets messages wait for an attachment, which answers whether it has come. */
export async function attaching(attachment: Promise<boolean>): Promise<void> {
  underWay.add(attachment);
  await attachment.finally(() => underWay.delete(attachment));
}

/** Whether everything has come that was attached so far. */
export const allAttached = async (): Promise<boolean> =>
  (await Promise.all(underWay)).every((hasCome) => hasCome);
