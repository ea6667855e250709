// Characters that some disks leave out of a name.
const ignored = /[\u200c-\u200f\u202a-\u202e\u206a-\u206f\ufeff]/g;

/** Whether any part of the path is `.git`, in any spelling that a disk may take for it. */
export function liesInGitFolder(path: string): boolean {
  return path.split(/[\\/]/).some((name) => /^(?:\.git|git~\d+)[. ]*(?::.*)?$/i.test(name.replace(ignored, '')));
}
