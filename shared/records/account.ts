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

export type LoginMethod = 'wechat' | 'phone' | 'email';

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

/**
 * What must not lie in page storage: the host keeps it in the system's secure storage. With the token
 * goes whose it is, since page storage reaches the disk later.
 */
export interface AccountSecrets {
  readonly token?: string;
  readonly expiresAt?: string;
  readonly user?: AccountUser;
  readonly codeVerifier?: string;
}

export interface ProfilePatch {
  readonly nickname: string;
  readonly avatarPreset?: string;
}

export interface UserPreference {
  readonly key: string;
  readonly value: unknown;
  readonly updatedAt: string | null;
}

export interface DetectResult {
  /** From 0, written by hand, to 1, written by a machine. */
  readonly overall: { readonly aigcScore: number };
  readonly charCount: number;
  readonly segmentCount: number;
  readonly chargedPoints: number;
  readonly segments: readonly {
    readonly order: number;
    readonly aigcScore: number;
    readonly charCount: number;
    readonly position: readonly [start: number, end: number];
  }[];
}

export interface FeatureRelease {
  readonly id: string;
  readonly version: string;
  readonly platform: 'web' | 'desktop';
  /** YYYY-MM-DD */
  readonly releasedAt: string;
  readonly title: string;
  readonly items: readonly {
    readonly id: string;
    readonly category: 'feature' | 'improvement' | 'fix';
    readonly title: string;
    readonly summary?: string;
    readonly content?: string;
    readonly mediaUrl?: string;
    readonly linkText?: string;
    readonly linkUrl?: string;
    readonly sortOrder: number;
  }[];
}

export interface DiagnosticReceipt {
  readonly feedbackId: string;
  readonly submittedAt: string;
  readonly alreadySubmitted: boolean;
}

/** What the account service has answered, as it stands. */
export interface ServiceReply {
  readonly status: number;
  readonly text: string;
}
