/** The arguments that name files or folders, where a tool does not say which do. */
export const usualPathArgs = ['path', 'paths', 'cwd', 'folder', 'dir', 'files'];
