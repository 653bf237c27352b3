import { MAKER_ACCOUNT_URL } from '../shared/addresses';

/** The maker's account service, as the host calls it. */
export const ACCOUNT_BASE_URL = (process.env.INKLOOM_ACCOUNT_BASE_URL ?? MAKER_ACCOUNT_URL).replace(
  /\/+$/,
  '',
);
