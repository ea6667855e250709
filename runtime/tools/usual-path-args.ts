/** The arguments that name files or folders in tools of others, which do not say which do. */
export const usualPathArgs = ['path', 'paths', 'cwd', 'folder', 'dir', 'files'];
