import { baseName } from '../../shared/paths';
import { cloudProjects } from '../cloud/cloudProjects';
import { errorText } from '../stores/errorText';
import { toast } from '../stores/toastStore';

/** Time enough for the browser to take the file over. */
const RELEASE_AFTER_MS = 1000;

export async function downloadCloudFile(projectId: string, path: string): Promise<void> {
  try {
    const address = URL.createObjectURL(await cloudProjects.fileBlob(projectId, path));
    const link = document.createElement('a');
    link.href = address;
    link.download = baseName(path);
    link.click();
    setTimeout(() => URL.revokeObjectURL(address), RELEASE_AFTER_MS);
  } catch (error) {
    toast.error(errorText(error));
  }
}
