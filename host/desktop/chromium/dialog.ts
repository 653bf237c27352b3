import type { Desktop } from '../port';
import { runProgram } from './runProgram';

/**
 * File and folder pickers. `INKLOOM_PICKER` names a program to use in place of the system's: it
 * gets the same arguments and prints one chosen path a line, or fails when nothing is chosen.
 */
export const dialog: Desktop['dialog'] = {
  showOpenDialog: async ({ title, defaultPath, properties = [] }) => {
    const { code, output } = await runProgram(process.env.INKLOOM_PICKER || 'zenity', [
      '--file-selection',
      '--separator=\n',
      ...(title ? [`--title=${title}`] : []),
      ...(defaultPath ? [`--filename=${defaultPath}`] : []),
      ...(properties.includes('openDirectory') ? ['--directory'] : []),
      ...(properties.includes('multiSelections') ? ['--multiple'] : []),
    ]).catch((cause) => {
      throw new Error('系统没有文件选择程序，请安装 zenity 后重试。', { cause });
    });
    const filePaths = code === 0 ? output.split('\n').filter(Boolean) : [];
    return { canceled: filePaths.length === 0, filePaths };
  },
};
