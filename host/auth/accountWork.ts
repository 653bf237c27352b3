import { accountWorkChannels } from '../../bridge/channels/account';
import type { Served } from '../../bridge/contract';
import type { AccountOperations } from '../../shared/records/accountOperations';
import type { Page } from '../channels';
import { callFrontendAccount } from './frontendAccountHost';

const forward =
  <Name extends keyof AccountOperations>(name: Name) =>
  (...args: Parameters<AccountOperations[Name]>) =>
    callFrontendAccount(name, ...args);

export const accountWorkHandlers = Object.fromEntries(
  Object.entries(accountWorkChannels).map(([method, row]) => [method, forward(row.clientName)]),
) as Served<typeof accountWorkChannels, Page>;

/** For the host's own use: the cloud import, and the reports of failed runs. */
export const listDesktopCloudProjects = forward('listDesktopCloudProjects');
export const confirmDesktopProjectSync = forward('confirmDesktopProjectSync');
export const fetchDesktopProjectPackage = forward('fetchDesktopProjectPackage');
export const submitDesktopDiagnosticReport = forward('submitDesktopDiagnosticReport');
