import { MAKER_ACCOUNT_URL, withoutTrailingSlashes } from '../../shared/addresses';

/** The maker's service, as the host names it, without a slash at the end. */
export const siteAddress = (): string =>
  withoutTrailingSlashes(window.quenda?.siteBaseUrl || MAKER_ACCOUNT_URL);

/** Opens a page of the service where no host can hand it to the system's browser. */
export const openOutside = (address: string): void => {
  window.open(address, '_blank', 'noopener,noreferrer');
};
