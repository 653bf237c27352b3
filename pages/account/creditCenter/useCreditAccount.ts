import { useCallback, useRef, useState } from 'react';
import { grouped } from '../../../shared/numbers';
import type { DailyCheckinStatus } from '../../../shared/records/credits';
import { bridge } from '../../bridge/bridge';
import { useCreditBalance } from '../../stores/creditBalance';
import { errorText } from '../../stores/errorText';
import { useSettingsStore } from '../../stores/settingsStore';
import { toast } from '../../stores/toastStore';

/** The author's credits, the same that the menu tells, and today's check-in. */
export function useCreditAccount(userId: string | undefined) {
  const available = useCreditBalance((store) => store.available);
  const [checkin, setCheckin] = useState<DailyCheckinStatus>();
  const [checkingIn, setCheckingIn] = useState(false);
  const [error, setError] = useState('');
  const [whose, setWhose] = useState(userId);
  if (userId !== whose) {
    setWhose(userId);
    setCheckin(undefined);
  }

  const lastReading = useRef(0);

  /** Reads both anew; the answer drops whatever reading is still under way. */
  const reload = useCallback(() => {
    lastReading.current += 1;
    const reading = lastReading.current;
    setError('');
    Promise.all([bridge.getCreditBalance(), bridge.getDailyCheckinStatus()]).then(
      ([balance, status]) => {
        if (reading !== lastReading.current) return;
        setCheckin(status);
        useCreditBalance.getState().onBalanceChanged(balance);
      },
      (failure) => {
        if (reading === lastReading.current) setError(errorText(failure));
      },
    );
    return () => {
      lastReading.current += 1;
    };
  }, []);

  const onCheckin = async () => {
    setCheckingIn(true);
    try {
      const { checkinDate, points, ...balance } = await bridge.claimDailyCheckin();
      setCheckin({ checkinDate, checkedIn: true, points });
      useCreditBalance.getState().onBalanceChanged(balance);
      useSettingsStore.getState().setDailyCheckinPending(false);
      toast.success(`签到成功，获得 ${grouped(points)} 算力`);
    } catch (failure) {
      toast.error(errorText(failure, '签到失败'));
      // Today may be claimed already: on the web, or by a first try whose answer got lost.
      reload();
    } finally {
      setCheckingIn(false);
    }
  };

  return { available, checkin, checkingIn, error, reload, onCheckin };
}
