import { useState } from 'react';
import type { AccountUser } from '../../shared/records/account';
import { classes } from '../kit/classes';

export const avatarInitial = (name: string): string => {
  const [first = '用'] = name.trim();
  return first.toUpperCase();
};

export interface UserAvatarProps {
  readonly user: AccountUser;
  readonly name: string;
  readonly size?: 24 | 32 | 40 | 64;
}

/** The author's picture, or the first character of the name while there is none to show. */
export function UserAvatar({ user: { avatarUrl }, name, size = 32 }: UserAvatarProps) {
  const [failed, setFailed] = useState<string>();
  return (
    <span className={classes('avatar', size !== 32 && `avatar-${size}`)}>
      {avatarUrl && avatarUrl !== failed ? (
        <img
          src={avatarUrl}
          alt=""
          width={size}
          height={size}
          onError={() => setFailed(avatarUrl)}
        />
      ) : (
        avatarInitial(name)
      )}
    </span>
  );
}
