import { useCallback, useEffect, useRef, useState } from 'react';
import type { InvitationStatus } from '../../../shared/records/credits';
import { bridge } from '../../bridge/bridge';
import { useSignedInUserId } from '../../stores/authStore';
import { errorText } from '../../stores/errorText';
import { toast } from '../../stores/toastStore';

export interface Invitation {
  readonly status: InvitationStatus | undefined;
  readonly isLoading: boolean;
  readonly setStatus: (status: InvitationStatus) => void;
  readonly reload: () => void;
}

/** The author's invitations, read anew at every opening. */
export function useInvitation(isOpen: boolean): Invitation {
  const userId = useSignedInUserId();
  const [status, setStatus] = useState<InvitationStatus>();
  const [isLoading, setIsLoading] = useState(true);
  const lastReading = useRef(0);
  const reload = useCallback(async () => {
    lastReading.current += 1;
    const reading = lastReading.current;
    setIsLoading(true);
    const answer = await bridge.getInvitationStatus().catch((failure) => {
      if (reading === lastReading.current) toast.error(errorText(failure, '无法读取邀请信息'));
    });
    if (reading !== lastReading.current) return;
    if (answer) setStatus(answer);
    setIsLoading(false);
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: who signs in meanwhile sees their own
  useEffect(() => {
    if (!isOpen) return;
    setStatus(undefined);
    void reload();
    return () => {
      lastReading.current += 1;
    };
  }, [isOpen, userId, reload]);
  return { status, isLoading, setStatus, reload };
}
