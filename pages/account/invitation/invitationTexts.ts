import { grouped } from '../../../shared/numbers';
import type { InvitationStatus } from '../../../shared/records/credits';

export const INVITE_CODE_LENGTH = 8;

export const cleanInviteCode = (typed: string): string =>
  typed
    .replace(/[^a-z0-9]/gi, '')
    .toUpperCase()
    .slice(0, INVITE_CODE_LENGTH);

const REFUSALS: Readonly<Record<string, string>> = {
  invite_code_invalid: '邀请码无效，请检查后重试',
  invite_code_self: '不能填写自己的邀请码',
  invite_already_redeemed: '你已经填写过邀请码',
  invite_new_user_only: '仅限活动开始后注册的新用户参与',
  invite_window_expired: '邀请码填写已过期',
  invite_campaign_disabled: '活动暂未开放',
  invite_device_limited: '该设备邀请次数已达上限，请联系客服',
  invite_code_required: '请输入邀请码',
};

/** The service refuses with a code; whatever else went wrong has words already. */
export const refusalText = (error: string): string =>
  Object.hasOwn(REFUSALS, error) ? `${REFUSALS[error]}` : error;

const INVITE_RECORD_STATUS_LABELS: Readonly<Record<string, string>> = {
  pending: '待破冰',
  valid: '已到账',
  invalid: '已失效',
  capped: '已封顶',
};

export function recordLabel({ status, points }: InvitationStatus['records'][number]): string {
  const label = INVITE_RECORD_STATUS_LABELS[status] ?? '已失效';
  return points ? `${label} +${grouped(points)}` : label;
}

export const fillShareText = (
  text: string,
  { inviteLink, signupBonus }: Pick<InvitationStatus, 'inviteLink' | 'signupBonus'>,
): string =>
  text.replaceAll('{{link}}', () => inviteLink).replaceAll('{{signupBonus}}', `${signupBonus}`);

/** How far the author is on the way to the next of the rewards that add up. */
export function milestoneProgress({
  milestones,
  progress: { validCount },
  campaign,
}: Pick<InvitationStatus, 'milestones' | 'progress' | 'campaign'>) {
  const next = milestones.find(({ achieved }) => !achieved);
  const end = Math.max(campaign.cap, ...milestones.map(({ threshold }) => threshold));
  return {
    unlocked: milestones.filter(({ achieved }) => achieved).length,
    next,
    goal: next?.threshold ?? campaign.cap,
    needed: next ? Math.max(next.threshold - validCount, 0) : 0,
    /** Where so many friends stand on the line that holds all milestones. */
    placeOf: (count: number) =>
      `${end > 0 ? Math.min(100, Math.round((count / end) * 100)) : 100}%`,
  };
}
