import { Hono } from 'hono';
import { requireSession, type SignedIn } from '../sessions';
import type { Store } from '../store';
import type { News } from './news';

export const releaseRoutes = (store: Store, news: News) =>
  new Hono<SignedIn>().get('/', requireSession(store), (c) => c.json({ releases: news.releases }));
