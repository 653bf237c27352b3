import { errorText } from './errorText';
import { toast } from './toastStore';

/** For what a dialog has asked: it stays open when the action fails, and a toast says why. */
export const tellFailure =
  <Args extends readonly unknown[]>(action: (...args: Args) => Promise<void>) =>
  async (...args: Args): Promise<void> => {
    try {
      await action(...args);
    } catch (error) {
      toast.error(errorText(error, '没有成功，请稍后重试。'));
      throw error;
    }
  };
