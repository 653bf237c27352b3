import { useSyncExternalStore } from 'react';
import { loginMethods } from '../../shared/loginMethods';
import type { LoginMethod } from '../../shared/records/account';
import { loginMethodBits, onLoginMethodsChange } from './loginMethods';

const useLoginMethodBits = () => useSyncExternalStore(onLoginMethodsChange, loginMethodBits);

export const useLoginMethods = (): readonly LoginMethod[] => loginMethods(useLoginMethodBits());

export const useLoginMethodSettings = (): { readonly email: boolean } => ({
  email: loginMethods(useLoginMethodBits()).includes('email'),
});
