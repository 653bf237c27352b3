/** The author's name with the way into the account, or the buttons to sign in. */
export function AccountCorner() {
  return <span className="side-account faint">未登录</span>;
}
