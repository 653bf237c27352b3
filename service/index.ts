import type { RequestListener } from 'node:http';
import { getRequestListener } from '@hono/node-server';
import { Hono } from 'hono';
import { appConfigRoutes } from './appConfig';

export interface ServiceOptions {
  /** Where the service keeps its state. */
  readonly folder: string;
  /** Its own address, for the links that it gives out. */
  readonly address: string;
}

/** The web service that stands in for the maker's, small enough to run beside the workbench. */
export function createListener(_options: ServiceOptions): RequestListener {
  const service = new Hono().route('/api/app-config', appConfigRoutes);
  return getRequestListener(service.fetch) as RequestListener;
}
