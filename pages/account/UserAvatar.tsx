import { ImageOff } from 'lucide-react';
import { useState } from 'react';
import type { AccountUser } from '../../shared/records/account';
import { classes } from '../kit/classes';
import { Icon } from '../kit/Icon';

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
  const isBroken = Boolean(avatarUrl) && avatarUrl === failed;
  return (
    <span className={classes('avatar', size !== 32 && `avatar-${size}`)}>
      {avatarUrl && !isBroken ? (
        <img
          src={avatarUrl}
          alt=""
          width={size}
          height={size}
          onError={() => setFailed(avatarUrl)}
        />
      ) : isBroken && size === 64 ? (
        // Where the picture is chosen, it shows that there is something to mend.
        <Icon of={ImageOff} size={24} />
      ) : (
        avatarInitial(name)
      )}
    </span>
  );
}
