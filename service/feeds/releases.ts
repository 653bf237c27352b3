import { Hono } from 'hono';
import type { FeatureRelease } from '../../shared/records/account';
import { requireSession, type SignedIn } from '../sessions';
import type { Store } from '../store';

/** What has been released is told by the maker; a service of one's own has nothing to tell. */
const releases: readonly FeatureRelease[] = [];

export const releaseRoutes = (store: Store) =>
  new Hono<SignedIn>().get('/', requireSession(store), (c) => c.json({ releases }));
