import { useCallback, useRef, useState } from 'react';
import { grouped } from '../../../shared/numbers';
import type { CreditBalance, DailyCheckinStatus } from '../../../shared/records/credits';
import { bridge } from '../../bridge/bridge';
import { useCreditBalance } from '../../stores/creditBalance';
import { errorText } from '../../stores/errorText';
import { useSettingsStore } from '../../stores/settingsStore';
import { toast } from '../../stores/toastStore';

/** The author's balance and today's check-in, as they were read last. */
export function useCreditAccount(userId: string | undefined) {
  const [creditBalance, setCreditBalance] = useState<CreditBalance>();
  const [checkin, setCheckin] = useState<DailyCheckinStatus>();
  const [checkingIn, setCheckingIn] = useState(false);
  const [error, setError] = useState('');
  const [whose, setWhose] = useState(userId);
  if (userId !== whose) {
    setWhose(userId);
    setCreditBalance(undefined);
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
        setCreditBalance(balance);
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
      setCreditBalance(balance);
      useCreditBalance.getState().onBalanceChanged();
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

  return { creditBalance, checkin, checkingIn, error, reload, onCheckin };
}
