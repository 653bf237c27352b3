import { ArrowLeft } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '../../kit/Button';
import style from './shop.module.css';

export function BackButton({
  onClick,
  children,
}: {
  readonly onClick: () => void;
  readonly children: ReactNode;
}) {
  return (
    <Button tone="quiet" isSmall icon={ArrowLeft} className={style.back} onClick={onClick}>
      {children}
    </Button>
  );
}
