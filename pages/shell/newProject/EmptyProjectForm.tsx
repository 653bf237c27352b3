import { useId, useState } from 'react';
import { Button } from '../../kit/Button';
import styles from './NewProjectScreen.module.css';

/** For an author who wants the folder first and the words later. */
export function EmptyProjectForm({
  isBusy,
  onCreate,
}: {
  readonly isBusy: boolean;
  readonly onCreate: (name: string) => void;
}) {
  const id = useId();
  const [isOpen, setIsOpen] = useState(false);
  const [name, setName] = useState('');
  return (
    <section className={styles.empty}>
      <Button
        tone="quiet"
        isSmall
        aria-expanded={isOpen}
        aria-controls={id}
        onClick={() => setIsOpen(!isOpen)}
      >
        {isOpen ? '收起空项目创建' : '只创建空项目'}
      </Button>
      {isOpen && (
        <form
          id={id}
          className="row-flex"
          onSubmit={(event) => {
            event.preventDefault();
            onCreate(name.trim());
          }}
        >
          <input
            className="input"
            aria-label="项目名称"
            placeholder="项目名称"
            value={name}
            // biome-ignore lint/a11y/noAutofocus: the author has just asked for this field.
            autoFocus
            onChange={(event) => setName(event.target.value)}
          />
          <Button type="submit" disabled={isBusy || name.trim() === ''}>
            创建空项目
          </Button>
        </form>
      )}
    </section>
  );
}
