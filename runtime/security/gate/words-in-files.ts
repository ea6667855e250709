/** Where `kv` keeps whose words files hold, by what they hold. A person's PCs share it. */
export const wordsInFiles = 'words-in-files';
