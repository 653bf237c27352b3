export interface AccountUser {
  readonly id: string;
  readonly createdAt: string;
  readonly nickname: string | null;
  readonly avatarUrl: string | null;
  readonly phone: string | null;
  readonly email: string | null;
}

export type DesktopAuthState =
  | { readonly status: 'loading' | 'signing-in' }
  | { readonly status: 'signed-out'; readonly reason?: string }
  | { readonly status: 'error'; readonly error: string }
  | { readonly status: 'signed-in'; readonly expiresAt: string; readonly user: AccountUser };

/** What the host asks of the account client in the main window's pages. */
export interface AccountRequest {
  readonly id: string;
  readonly name: string;
  readonly args: readonly unknown[];
}

export interface AccountReply {
  readonly id: string;
  readonly value?: unknown;
  readonly error?: string;
}
