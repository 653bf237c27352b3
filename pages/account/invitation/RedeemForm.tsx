import { useState } from 'react';
import { grouped } from '../../../shared/numbers';
import type { InvitationStatus } from '../../../shared/records/credits';
import { bridge } from '../../bridge/bridge';
import { Button } from '../../kit/Button';
import { useCreditBalance } from '../../stores/creditBalance';
import { errorText } from '../../stores/errorText';
import { toast } from '../../stores/toastStore';
import { cleanInviteCode, INVITE_CODE_LENGTH, refusalText } from './invitationTexts';

/** Takes the code of a friend. */
export function RedeemForm({
  onRedeemed,
}: {
  readonly onRedeemed: (status: InvitationStatus) => void;
}) {
  const [code, setCode] = useState('');
  const [isSubmitting, setIsSubmitting] = useState(false);
  const isWhole = code.length === INVITE_CODE_LENGTH;

  const redeemInviteCode = async () => {
    if (!isWhole || isSubmitting) return;
    setIsSubmitting(true);
    try {
      const { granted, points, status } = await bridge.redeemInvitationCode(code);
      toast.success(granted ? `邀请码提交成功，已获得 ${grouped(points)} 算力` : '邀请码提交成功');
      useCreditBalance.getState().onBalanceChanged();
      setCode('');
      onRedeemed(status ?? (await bridge.getInvitationStatus()));
    } catch (failure) {
      const refusal = errorText(failure, '邀请码提交失败');
      toast.error(refusalText(refusal));
      // Perhaps by a first try whose answer got lost: then there is nothing more to enter.
      if (refusal === 'invite_already_redeemed') {
        bridge.getInvitationStatus().then(onRedeemed, () => {});
      }
    } finally {
      setIsSubmitting(false);
    }
  };

  return (
    <form
      className="row-flex"
      onSubmit={(event) => {
        event.preventDefault();
        void redeemInviteCode();
      }}
    >
      {/* Without a limit of its own, which would cut a pasted code before it is cleaned. */}
      <div className="field grow">
        <input
          className="num"
          aria-label={`${INVITE_CODE_LENGTH} 位邀请码`}
          placeholder={`填写 ${INVITE_CODE_LENGTH} 位邀请码`}
          value={code}
          onChange={(event) => setCode(cleanInviteCode(event.target.value))}
        />
      </div>
      <Button type="submit" isBusy={isSubmitting} disabled={!isWhole || isSubmitting}>
        提交
      </Button>
    </form>
  );
}
