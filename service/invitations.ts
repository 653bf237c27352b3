import { Hono } from 'hono';
import type { InvitationRedeemResult, InvitationStatus } from '../shared/records/credits';
import { grantPoints } from './ledger';
import { refuse } from './refusal';
import { readRecord } from './requestRecord';
import { digestOf, requireSession, type SignedIn } from './sessions';
import type { Account, Store } from './store';

const SIGNUP_BONUS = 200;
const INVITEE_BONUS = 100;
const POINTS_PER_FRIEND = 300;
const MAX_PAID_FRIENDS = 10;
const DAYS_TO_REDEEM = 7;
const MILESTONES = [
  { threshold: 2, points: 300 },
  { threshold: 5, points: 800 },
  { threshold: 10, points: 2000 },
];

const COPY: InvitationStatus['copy'] = {
  dialog: {
    title: '邀请好友，一起得算力',
    subtitle: '好友通过你的链接注册并产生算力消耗后，你得算力。',
    recordsEmpty: '还没有邀请记录，把链接发给一起写作的朋友吧。',
    rules: [
      '1. 好友用你的链接注册，或在注册后 7 天内填写你的邀请码，都会计入邀请。',
      '2. 好友第一次让写作助手干活后，奖励自动到账。',
      '3. 每位好友只能绑定一次，不能填写自己的邀请码。',
    ].join('\n'),
  },
  shareCopies: [
    {
      id: 'stuck',
      text: '卡文的时候，我会先让它把前面的伏笔列一遍。你也来试试，注册送 {{signupBonus}} 算力：{{link}}',
    },
    {
      id: 'together',
      text: '一起写吧：大纲、正文、改稿都在一个工作台里。注册送 {{signupBonus}} 算力：{{link}}',
    },
  ],
  defaultShareCopyId: 'stuck',
};

const inviteCodeOf = ({ user }: Account): string => digestOf(user.id).slice(0, 8).toUpperCase();

const masked = (name: string | null): string => `${[...(name ?? '')][0] ?? ''}***`;

/** The friends who have entered an author's code, in the order in which they came. */
const friendsOf = ({ state }: Store, { user }: Account): readonly Account[] =>
  state.accounts
    .filter(({ invitation }) => invitation?.inviterId === user.id)
    .sort((a, b) => `${a.invitation?.boundAt}`.localeCompare(`${b.invitation?.boundAt}`));

export const validFriendsOf = (store: Store, account: Account): number =>
  friendsOf(store, account).filter(({ invitation }) => invitation?.isCompleted).length;

function recordsOf(store: Store, account: Account): InvitationStatus['records'] {
  let paid = 0;
  return friendsOf(store, account).map(({ user, invitation }) => {
    const friend = { maskedName: masked(user.nickname), boundAt: invitation?.boundAt ?? '' };
    if (!invitation?.isCompleted) return { ...friend, status: 'pending' };
    paid += 1;
    return paid > MAX_PAID_FRIENDS
      ? { ...friend, status: 'capped' }
      : { ...friend, status: 'valid', points: POINTS_PER_FRIEND };
  });
}

/** Pays out an invitation once the friend has begun to work. */
export function completeInvitation(store: Store, friend: Account): void {
  const { invitation } = friend;
  const inviter = store.state.accounts.find(({ user }) => user.id === invitation?.inviterId);
  if (!invitation || invitation.isCompleted || !inviter) return;
  invitation.isCompleted = true;
  grantPoints(friend, INVITEE_BONUS, 'invitation_bonus', '受邀奖励');
  const count = validFriendsOf(store, inviter);
  if (count > MAX_PAID_FRIENDS) return;
  grantPoints(inviter, POINTS_PER_FRIEND, 'invitation_bonus', '邀请好友奖励');
  const reached = MILESTONES.find(({ threshold }) => threshold === count);
  if (reached) grantPoints(inviter, reached.points, 'invitation_bonus', '累计邀请奖励');
}

/** Binds an author to whoever's code it is. The pages know what each refusal means. */
export function redeem(store: Store, account: Account, inviteCode: unknown): void {
  if (typeof inviteCode !== 'string' || !inviteCode) throw refuse(422, 'invite_code_required');
  if (account.invitation) throw refuse(409, 'invite_already_redeemed');
  const inviter = store.state.accounts.find((other) => inviteCodeOf(other) === inviteCode);
  if (!inviter) throw refuse(404, 'invite_code_invalid');
  if (inviter === account) throw refuse(422, 'invite_code_self');
  if (Date.now() - Date.parse(account.user.createdAt) > DAYS_TO_REDEEM * 86_400_000)
    throw refuse(410, 'invite_window_expired');
  account.invitation = {
    inviterId: inviter.user.id,
    boundAt: new Date().toISOString(),
    isCompleted: false,
  };
  grantPoints(account, SIGNUP_BONUS, 'invitation_bonus', '填写好友邀请码');
}

/**
 * Friends are on other machines, where nobody reaches a service of one's own: its campaign is open
 * to practise only.
 */
export function invitationRoutes(store: Store, address: string, isPractice: boolean) {
  const statusOf = (account: Account): InvitationStatus => {
    const validCount = validFriendsOf(store, account);
    const records = recordsOf(store, account).toReversed();
    return {
      campaign: { enabled: isPractice, cap: MAX_PAID_FRIENDS },
      // Who has begun to invite is reminded to go on.
      bubble: { enabled: records.length > 0 && !account.isInvitationMuted },
      inviteLink: `${address}/i/${inviteCodeOf(account)}`,
      inviteCode: inviteCodeOf(account),
      signupBonus: SIGNUP_BONUS,
      inviteeBonus: INVITEE_BONUS,
      progress: { validCount, currentTier: { points: POINTS_PER_FRIEND } },
      milestones: MILESTONES.map((milestone) => ({
        ...milestone,
        achieved: validCount >= milestone.threshold,
      })),
      records,
      hasRedeemed: account.invitation !== undefined,
      invitationCompleted: account.invitation?.isCompleted === true,
      prompts: [],
      copy: COPY,
    };
  };
  return new Hono<SignedIn>()
    .use(requireSession(store))
    .get('/me', (c) => c.json(statusOf(c.var.account)))
    .post('/redeem', async (c) => {
      if (!isPractice) throw refuse(403, 'invite_campaign_disabled');
      const { account } = c.var;
      redeem(store, account, (await readRecord(c)).inviteCode);
      store.save();
      return c.json({
        granted: true,
        points: SIGNUP_BONUS,
        status: statusOf(account),
      } satisfies InvitationRedeemResult);
    })
    .post('/complete', (c) => {
      completeInvitation(store, c.var.account);
      store.save();
      return c.body(null, 204);
    })
    .post('/prompt', async (c) => {
      if ((await readRecord(c)).action === 'opt_out') {
        c.var.account.isInvitationMuted = true;
        store.save();
      }
      return c.body(null, 204);
    });
}
