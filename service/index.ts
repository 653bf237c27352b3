import type { RequestListener } from 'node:http';
import { join } from 'node:path';
import { getRequestListener } from '@hono/node-server';
import { serveStatic } from '@hono/node-server/serve-static';
import { Hono } from 'hono';
import { cors } from 'hono/cors';
import { HTTPException } from 'hono/http-exception';
import { accountRoutes } from './account';
import { aiRunRoutes, type Leases } from './aiRuns';
import { aiToolRoutes } from './aiTools';
import { authorPageRoutes } from './authorPages';
import { catalogueRoutes, type LatestVersions } from './catalogues';
import { chatRoutes, type ModelScript } from './chatCompletions';
import { companionRoutes } from './companion';
import { controlRoutes, type Fault, injectFaults } from './control';
import { creditRoutes } from './credits';
import { dailyRoutes } from './daily/routes';
import { dailyCheckinRoutes } from './dailyCheckin';
import { detectRoutes } from './detection';
import { noNews } from './feeds/news';
import { releaseRoutes } from './feeds/releases';
import { feedRoutes } from './feeds/routes';
import { invitationRoutes } from './invitations';
import type { LanguageModel } from './languageModel';
import { chargeRun } from './ledger';
import { rankRoutes, skeletonRoutes } from './library/routes';
import { diskRefusal } from './refusal';
import { analyticsRoutes, reportRoutes } from './reports';
import { firstRewardRoutes, type LastReader, rewardRoutes } from './rewards';
import { openSignInDesk, signInRoutes } from './signIn';
import { signInPageRoutes } from './signInPage';
import { openStore } from './store';
import { updateRoutes } from './updates';
import { projectPackageRoutes } from './writing/packageRoutes';
import { openSampleAccount } from './writing/practiceWorks';
import { writingRoutes } from './writing/routes';
import { createRunner } from './writing/runner';
import { openWorks } from './writing/works';

export interface ServiceOptions {
  /** Where the service keeps its state. */
  readonly folder: string;
  /** Its own address, for the links that it gives out. */
  readonly address: string;
  /** Who begins a sign-in has to show it: other accounts of this machine reach the address too. */
  readonly key?: string;
  /** The folder with the workbench's styles, which the sign-in page wears too. */
  readonly styles: string;
  /** The skills and materials that it hands out. */
  readonly packages: string;
  /** Opens a link into the workbench where the browser cannot. */
  readonly openLink?: (link: string) => void;
  readonly model?: LanguageModel;
  /** Whether tests may steer it. */
  readonly isControllable: boolean;
}

/** The web service that stands in for the maker's, small enough to run beside the workbench. */
export function createListener(options: ServiceOptions): RequestListener {
  const { folder, address, packages, model, isControllable } = options;
  const store = openStore(folder);
  const desk = openSignInDesk();
  const leases: Leases = new Map();
  const faults: Fault[] = [];
  const scripts: ModelScript[] = [];
  const latest: LatestVersions = new Map();
  const news = noNews();
  const works = openWorks(folder);
  const lastReader: LastReader = {};

  // Runs that an earlier service left open are over.
  for (const account of store.state.accounts) {
    for (const run of account.runs) chargeRun(account, run);
  }

  const service = new Hono()
    // The pages come from another origin. They send no cookies, so any origin may ask.
    .use(
      '/api/*',
      cors({
        origin: '*',
        allowMethods: ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'],
        allowHeaders: ['Authorization', 'Content-Type', 'X-Inkloom-Client', 'X-Inkloom-Key'],
      }),
    )
    .use(async (c, next) => {
      await next();
      c.header('Cache-Control', 'no-store');
    });
  if (isControllable) {
    service
      .route('/__control', controlRoutes(store, news, desk, faults, scripts, latest))
      .use(injectFaults(faults));
  }
  service
    .route(
      '/desktop-auth',
      signInPageRoutes(desk, options, () => openSampleAccount(store, works)),
    )
    .route('/api/desktop-auth', signInRoutes(store, desk, options))
    .route('/api/account', accountRoutes(store))
    .route('/api/feature-updates', releaseRoutes(store, news))
    .route('/api/detect', detectRoutes(store))
    .route('/api/diagnostic-reports', reportRoutes(store, folder))
    .route('/api/analytics', analyticsRoutes(store))
    .route('/api/ai', aiRunRoutes(store, leases, model))
    .route('/api/companion', companionRoutes(store, model))
    .route('/api/credits', creditRoutes(store))
    .route('/api/daily-checkin', dailyCheckinRoutes(store))
    .route('/api/desktop/claim-first-reward', firstRewardRoutes(store))
    .route('/api/desktop', projectPackageRoutes(store, works))
    // Before the works in the cloud, which answer only their author: these are for everybody.
    .route('/api', feedRoutes(address, news))
    .route(
      '/api/writing',
      writingRoutes(store, works, createRunner(store, works, { model, scripts })),
    )
    .route('/api/rank', rankRoutes)
    .route('/api/rewards', rewardRoutes(store, lastReader, isControllable))
    .route('/api/invitations', invitationRoutes(store, address, isControllable))
    .route('/library', skeletonRoutes)
    .route('/', dailyRoutes)
    .route('/catalogues', catalogueRoutes(packages, latest))
    .route('/v1/chat/completions', chatRoutes(store, leases, model, scripts))
    .route('/v1', aiToolRoutes(leases))
    .route('/', updateRoutes(join(folder, 'updates')))
    // New pages for installed programs, as the release command puts them there.
    .get('/desktop/*', serveStatic({ root: folder }));

  service.route('/', authorPageRoutes(store, lastReader, address));
  service.notFound((c) => c.json({ error: '本机服务还没有这项功能。' }, 404));
  service.onError((error, c) => {
    if (error instanceof HTTPException) return c.json({ error: error.message }, error.status);
    if (error instanceof SyntaxError) return c.json({ error: '请求格式无效。' }, 400);
    console.error(error);
    return c.json({ error: diskRefusal(error) ?? '本机服务出错了，请稍后重试。' }, 500);
  });
  return getRequestListener(service.fetch) as RequestListener;
}
