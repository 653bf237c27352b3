/** The short chat with the desktop pet, as the service keeps it. */
interface DailyMessages {
  readonly dailyMessageCount: number;
  readonly dailyMessageCap: number;
}

export type CompanionSticker = 'comfort' | 'tease' | 'speechless' | 'cheer' | 'sleepy' | 'hello';

export interface CompanionBootstrap extends DailyMessages {
  readonly persona: { readonly name: string };
  readonly messages?: readonly {
    readonly role: 'user' | 'assistant';
    readonly bubbles: readonly string[];
    readonly sticker?: CompanionSticker;
    readonly at: string;
  }[];
}

export interface CompanionReply extends DailyMessages {
  readonly bubbles: readonly string[];
  readonly sticker?: CompanionSticker;
  readonly fallback?: boolean;
  readonly fallbackReason?: string;
}
