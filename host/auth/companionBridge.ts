import { callFrontendAccount } from './frontendAccountHost';

const MAX_LENGTH = 500;

/** The pet window has no account of its own: its chat goes through the main window's. */
export const getCompanionBootstrap = () => callFrontendAccount('getCompanionBootstrap');

export const sendCompanionMessage = (text: string) =>
  callFrontendAccount('sendCompanionMessage', text.slice(0, MAX_LENGTH));
