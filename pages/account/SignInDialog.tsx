/** Asks the author to sign in, when something needs an account. */
export function SignInDialog() {
  return null;
}
