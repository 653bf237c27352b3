import { useEffect, useState } from 'react';
import type { AccountUser } from '../../../shared/records/account';
import { bridge } from '../../bridge/bridge';
import { useAuthStore } from '../../stores/authStore';
import { errorText } from '../../stores/errorText';
import { type AvatarUpload, prepareAvatarUpload } from './prepareAvatarUpload';
import { presetIdOfAvatarUrl } from './presetAvatars';

/** As the field counts, in UTF-16 units. */
export const nicknameMaxLength = 24;

/** The author's name and picture while they are being changed. */
export function useProfileForm(user: AccountUser, onSaved: () => void) {
  const currentPreset = presetIdOfAvatarUrl(user.avatarUrl);
  const [nickname, setNickname] = useState(user.nickname ?? '');
  const [preset, setPreset] = useState(currentPreset);
  const [upload, setUpload] = useState<AvatarUpload>();
  const [error, setError] = useState('');
  const [isSaving, setIsSaving] = useState(false);

  // Every look at the window brings a new record of the author, and mostly the same one.
  const record = `${user.nickname}\n${user.avatarUrl}`;
  const [known, setKnown] = useState(record);
  if (record !== known) {
    setKnown(record);
    // The first half of a save must not take away what the second half is about.
    if (!isSaving) {
      setNickname(user.nickname ?? '');
      setPreset(currentPreset);
      setUpload(undefined);
      setError('');
    }
  }
  useEffect(() => () => URL.revokeObjectURL(upload?.previewUrl ?? ''), [upload]);

  const name = nickname.trim();
  const isNicknameChanged = name !== (user.nickname ?? '');
  const isPresetChanged = preset !== undefined && preset !== currentPreset;

  const choosePreset = (id: string) => {
    setUpload(undefined);
    setPreset(id);
  };
  const chooseFile = async (file: File) => {
    try {
      setUpload(await prepareAvatarUpload(file));
      setPreset(undefined);
      setError('');
    } catch (failure) {
      setError(errorText(failure, '头像处理失败，请重试'));
    }
  };
  const save = async () => {
    if (!name || name.length > nicknameMaxLength) {
      return setError('昵称长度需为 1-24 个字符');
    }
    setError('');
    setIsSaving(true);
    try {
      if (isNicknameChanged || isPresetChanged) {
        await bridge.updateDesktopProfile({
          nickname: name,
          ...(isPresetChanged && { avatarPreset: preset }),
        });
      }
      if (upload) await bridge.uploadDesktopAvatar(upload.bytes, upload.mimeType);
      onSaved();
    } catch (failure) {
      useAuthStore.getState().handleAuthenticationFailure(failure);
      setError(errorText(failure, '保存个人资料失败'));
    } finally {
      setIsSaving(false);
    }
  };

  return {
    nickname,
    setNickname,
    preset: upload ? undefined : preset,
    choosePreset,
    upload,
    chooseFile,
    error,
    isSaving,
    canSave: !isSaving && (isNicknameChanged || isPresetChanged || upload !== undefined),
    save,
  };
}
