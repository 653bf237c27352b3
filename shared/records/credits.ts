import type { RunMessageSnapshot } from './run';

/** Credits are whole points. What runs at work have used so far is reserved. */
export interface CreditBalance {
  readonly balance: number;
  readonly reserved: number;
  readonly available: number;
}

export interface CreditLedgerEntry {
  readonly id: string;
  readonly createdAt: string;
  readonly title: string;
  readonly description: string;
  /** Signed. */
  readonly amount: number;
  readonly balanceAfter: number;
  /** `conversation`, `image_generation`, `signup_bonus`, `activity_bonus` and others. */
  readonly category: string;
  readonly expiresAt?: string;
  readonly neverExpires?: boolean;
}

export interface CreditRunEntry {
  readonly runId: string;
  readonly startedAt: string;
  readonly chargedPoints: number;
  readonly userMessage: string | null;
  readonly userMessageTruncated: boolean;
  readonly messageSource: RunMessageSnapshot['messageSource'] | null;
}

export interface CreditLedgerPage<Entry> {
  readonly items: readonly Entry[];
  readonly hasMore: boolean;
}

export interface DailyCheckinStatus {
  readonly checkinDate: string;
  readonly checkedIn: boolean;
  readonly points: number;
}

export interface DailyCheckinClaim extends CreditBalance {
  readonly checkinDate: string;
  readonly points: number;
}

export interface FirstRewardClaim {
  readonly granted: boolean;
  readonly points: number;
}

export interface RewardTask {
  readonly key: string;
  readonly group: 'starter' | 'advanced' | 'invite' | 'activity';
  readonly title: string;
  readonly description: string;
  readonly points: number;
  readonly status: 'claimed' | 'available' | 'progress' | 'locked' | 'disabled';
  readonly action: 'invite' | 'wecom' | 'signing' | 'profile' | 'download';
  readonly cta: string;
  readonly progress?: { readonly current: number; readonly target: number };
}

export interface RewardTaskList {
  readonly tasks: readonly RewardTask[];
  /** The target is what an author has to spend until the sign-in on the desktop pays out. */
  readonly desktop: { readonly fromWeb: boolean; readonly unlockedTarget: number };
}

export interface InvitationStatus {
  readonly campaign: { readonly enabled: boolean; readonly cap: number };
  readonly bubble: { readonly enabled: boolean };
  readonly inviteLink: string;
  readonly inviteCode: string;
  readonly signupBonus: number;
  readonly inviteeBonus: number;
  readonly progress: {
    readonly validCount: number;
    readonly currentTier?: { readonly points: number };
  };
  readonly milestones: readonly {
    readonly threshold: number;
    readonly achieved: boolean;
    readonly points: number;
  }[];
  readonly records: readonly {
    readonly maskedName: string;
    readonly status: 'pending' | 'valid' | 'invalid' | 'capped';
    readonly points?: number;
    readonly boundAt: string;
  }[];
  readonly hasRedeemed: boolean;
  readonly invitationCompleted: boolean;
  readonly prompts: readonly { readonly scenario: string }[];
  readonly copy: {
    readonly dialog: {
      readonly title: string;
      readonly subtitle: string;
      readonly recordsEmpty: string;
      readonly rules: string;
    };
    /** With the placeholders {{link}} and {{signupBonus}}. */
    readonly shareCopies: readonly { readonly id: string; readonly text: string }[];
    readonly defaultShareCopyId: string;
  };
}

export interface InvitationRedeemResult {
  readonly status?: InvitationStatus;
  readonly granted: boolean;
  readonly points: number;
}

export type InvitationPromptInput =
  | { readonly action: 'dismissed'; readonly kind: 'modal'; readonly scenario: string }
  | { readonly action: 'opt_out' };
