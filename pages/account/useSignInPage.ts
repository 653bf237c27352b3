import { useState } from 'react';
import type { LoginMethod } from '../../shared/records/account';
import { useAuthStore } from '../stores/authStore';

/** Opens the page to sign in on. A slow service lets the author wait for it, and that has to show. */
export function useSignInPage() {
  const signIn = useAuthStore((store) => store.signIn);
  const [opening, setOpening] = useState<LoginMethod>();
  const open = async (method: LoginMethod) => {
    setOpening(method);
    await signIn(method);
    setOpening(undefined);
  };
  return { opening, open };
}
