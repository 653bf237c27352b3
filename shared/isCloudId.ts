/** A project, conversation or run that lives on the service has an id that says so. */
export const isCloudId = (id: string): boolean => id.startsWith('cloud:');
