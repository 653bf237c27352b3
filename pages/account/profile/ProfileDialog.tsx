import { useId, useRef, useState } from 'react';
import type { AccountUser } from '../../../shared/records/account';
import { Button } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { Dialog, type Opening } from '../../kit/Dialog';
import { useAuthStore } from '../../stores/authStore';
import { UserAvatar } from '../UserAvatar';
import { AVATAR_TYPES } from './prepareAvatarUpload';
import { presetAvatarPath, presetAvatars } from './presetAvatars';
import styles from './profile.module.css';
import { nicknameMaxLength, useProfileForm } from './useProfileForm';

type Form = ReturnType<typeof useProfileForm>;

function Picture({ user, form }: { readonly user: AccountUser; readonly form: Form }) {
  const chooser = useRef<HTMLInputElement>(null);
  const { upload, preset, nickname } = form;
  const avatarUrl = upload?.previewUrl ?? (preset ? presetAvatarPath(preset) : user.avatarUrl);
  const name = nickname.trim() || user.nickname || user.phone || user.email || '用户';
  return (
    <div className={styles.picture}>
      <UserAvatar user={{ ...user, avatarUrl }} name={name} size={64} />
      <div>
        <Button isSmall disabled={form.isSaving} onClick={() => chooser.current?.click()}>
          更换头像
        </Button>
        <p className="form-label">支持 JPG、PNG、WebP，上传前会裁剪为正方形。</p>
      </div>
      <input
        ref={chooser}
        type="file"
        hidden
        accept={AVATAR_TYPES.join()}
        aria-label="更换头像"
        onChange={(event) => {
          const [file] = event.target.files ?? [];
          // The same file may be chosen again.
          event.target.value = '';
          if (file) void form.chooseFile(file);
        }}
      />
    </div>
  );
}

const Presets = ({ form }: { readonly form: Form }) => (
  <fieldset className={styles.presets} disabled={form.isSaving}>
    <legend className="form-label">选择形象</legend>
    <ul aria-label="预设头像">
      {presetAvatars.map(({ id, label }) => (
        <li key={id}>
          <button
            type="button"
            title={label}
            aria-label={label}
            aria-pressed={id === form.preset}
            className={classes(styles.preset, id === form.preset && styles.isChosen)}
            onClick={() => form.choosePreset(id)}
          >
            <img src={presetAvatarPath(id)} alt="" width={48} height={48} />
          </button>
        </li>
      ))}
    </ul>
  </fieldset>
);

function ProfileForm({
  user,
  onSavingChange,
  onClose,
}: {
  readonly user: AccountUser;
  readonly onSavingChange: (isSaving: boolean) => void;
  readonly onClose: () => void;
}) {
  const form = useProfileForm(user, onClose);
  const id = useId();
  return (
    <form
      className={styles.form}
      onSubmit={async (event) => {
        event.preventDefault();
        if (!form.canSave) return;
        onSavingChange(true);
        await form.save();
        onSavingChange(false);
      }}
    >
      <Picture user={user} form={form} />
      <Presets form={form} />
      <div className={styles.name}>
        <label className="form-label" htmlFor={id}>
          昵称
        </label>
        <div className="field">
          <input
            id={id}
            placeholder="请输入昵称"
            maxLength={nicknameMaxLength}
            value={form.nickname}
            disabled={form.isSaving}
            onChange={(event) => form.setNickname(event.target.value)}
          />
        </div>
        <p className={classes('faint', 'num')}>
          {form.nickname.length}/{nicknameMaxLength}
        </p>
      </div>
      {form.error && (
        <p className="is-danger" role="alert">
          {form.error}
        </p>
      )}
      <footer className={`row-flex ${styles.foot}`}>
        <Button disabled={form.isSaving} onClick={onClose}>
          取消
        </Button>
        <Button type="submit" tone="primary" isBusy={form.isSaving} disabled={!form.canSave}>
          保存
        </Button>
      </footer>
    </form>
  );
}

/** The author's name and picture. */
export function ProfileDialog({ open, onOpenChange }: Opening) {
  const { state } = useAuthStore();
  const [isSaving, setIsSaving] = useState(false);
  if (state.status !== 'signed-in') return null;
  return (
    <Dialog open={open} onOpenChange={onOpenChange} title="个人信息" isBlocking={isSaving}>
      <ProfileForm
        user={state.user}
        onSavingChange={setIsSaving}
        onClose={() => onOpenChange(false)}
      />
    </Dialog>
  );
}
