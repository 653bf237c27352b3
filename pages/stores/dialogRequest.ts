import type { ProjectScene } from '../../shared/records/project';

interface CommonFields {
  readonly title: string;
  readonly description?: string;
  readonly confirmText?: string;
  readonly cancelText?: string;
  readonly hideCancel?: boolean;
  /**
   * When the author did what this answers, and 0 for what nobody asked for: whoever has typed since then
   * finishes the sentence first. Absent for what opens right under their hand.
   */
  readonly askedAt?: number;
}

export interface ConfirmRequest extends CommonFields {
  readonly kind: 'confirm';
  readonly destructive?: boolean;
  readonly onConfirm: () => void | Promise<void>;
  /** Another answer than the one that Enter gives. */
  readonly alternative?: {
    readonly text: string;
    readonly onChoose: () => void | Promise<void>;
  };
}

export interface PromptRequest extends CommonFields {
  readonly kind: 'prompt';
  readonly label: string;
  readonly value: string;
  readonly placeholder?: string;
  readonly maxLength?: number;
  readonly multiline?: boolean;
  readonly allowEmpty?: boolean;
  /** Gets the text without the white space around it. */
  readonly onConfirm: (text: string) => void | Promise<void>;
}

export interface ProjectCreateRequest extends CommonFields {
  readonly kind: 'project-create';
  /** An existing folder needs no name. */
  readonly mode: 'existing' | 'new';
  readonly name: string;
  /** What is chosen already. Without one, an existing folder tells by its documents. */
  readonly scene?: ProjectScene;
  readonly onConfirm: (answer: {
    readonly name: string;
    readonly scene?: ProjectScene;
  }) => void | Promise<void>;
}

/**
 * Something that only the author can answer. When `onConfirm` fails, the dialog says why and stays
 * with what the author typed.
 */
export type DialogRequest = ConfirmRequest | PromptRequest | ProjectCreateRequest;

/** A notice has nothing to decide. */
export const noticeRequest = (title: string, text: string, askedAt?: number): ConfirmRequest => ({
  kind: 'confirm',
  title,
  description: text,
  confirmText: '知道了',
  hideCancel: true,
  askedAt,
  onConfirm: () => {},
});
