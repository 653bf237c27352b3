/** What stands for a description until the author writes one. */
export const NEW_PROJECT_DESCRIPTION = '一个新的本地项目。';
export const OPENED_FOLDER_DESCRIPTION = '从本地文件夹打开的项目。';
