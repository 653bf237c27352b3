import { useEffect, useState } from 'react';
import { bridge } from '../../bridge/bridge';

/** The pet can also be switched elsewhere: in the menu, and by itself. */
export function usePetSwitch() {
  const [isOn, setIsOn] = useState(false);
  const [isBusy, setIsBusy] = useState(false);

  useEffect(() => {
    const follow = ({ enabled }: { readonly enabled: boolean }) => setIsOn(enabled);
    bridge.getPetPreferences().then(follow, () => {});
    return bridge.onPetPreferencesChange(follow);
  }, []);

  const onChange = async (wanted: boolean) => {
    setIsOn(wanted);
    setIsBusy(true);
    try {
      setIsOn((await bridge.setPetEnabled(wanted)).enabled);
    } catch {
      setIsOn(!wanted);
    } finally {
      setIsBusy(false);
    }
  };

  return { isOn, onChange, disabled: isBusy };
}
