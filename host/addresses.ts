import { MAKER_ACCOUNT_URL, withoutTrailingSlashes } from '../shared/addresses';

/** The maker's account service, as the host calls it. */
export const ACCOUNT_BASE_URL = withoutTrailingSlashes(
  process.env.INKLOOM_ACCOUNT_BASE_URL ?? MAKER_ACCOUNT_URL,
);

/** Where the model traffic of a run goes. */
export const AI_BASE_URL = process.env.INKLOOM_AI_BASE_URL
  ? withoutTrailingSlashes(process.env.INKLOOM_AI_BASE_URL)
  : `${ACCOUNT_BASE_URL}/v1`;

/** The only site whose sign-in page the host opens. */
export const SIGN_IN_SITE = process.env.INKLOOM_AUTHORIZATION_BASE_URL ?? ACCOUNT_BASE_URL;
