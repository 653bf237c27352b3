import type { LoginMethod } from './records/account';

export const LOGIN_METHOD_LABELS: Readonly<Record<LoginMethod, string>> = {
  wechat: '微信登录',
  phone: '手机号登录',
  email: '邮箱登录',
};

/** Marks e-mail among the bits that name the methods beside the usual ones. */
export const EMAIL_LOGIN = 2;

export const loginMethods = (bits: number): readonly LoginMethod[] =>
  bits & EMAIL_LOGIN ? ['wechat', 'phone', 'email'] : ['wechat', 'phone'];
