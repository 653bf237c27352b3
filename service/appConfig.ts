import { Hono } from 'hono';

/** Settings of the application that its maker can change without a release. */
export const appConfigRoutes = new Hono().get('/', (c) => c.json({ values: {} }));
