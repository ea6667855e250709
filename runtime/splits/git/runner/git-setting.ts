import type { Environment } from '../../../outside/addresses.ts';

export interface GitIdentity {
  name: string;
  email: string;
}

/**
 * Hooks and signing are the person's: a hook may refuse or start anything, and a signature asks for a passphrase.
 * A file monitor would live on in a folder that is about to go.
 */
const settings = [
  'core.hooksPath=/dev/null',
  'commit.gpgSign=false',
  'core.fsmonitor=false',
  // Else any folder that looks like a bare repository would be one, with settings of its own.
  'safe.bareRepository=explicit',
  'submodule.recurse=false',
  'core.quotePath=false',
  'color.ui=false',
  'gc.auto=0',
  'maintenance.auto=false',
];

export function gitFlags(platform: NodeJS.Platform, identity?: GitIdentity): string[] {
  const all = [
    ...settings,
    ...(platform === 'win32' ? ['core.longpaths=true'] : []),
    ...(identity ? [`user.name=${identity.name}`, `user.email=${identity.email}`] : []),
  ];
  return all.flatMap((setting) => ['-c', setting]);
}

/** These would lead git to another repository than the one it is started in. */
const leadingAway = [
  'GIT_DIR',
  'GIT_WORK_TREE',
  'GIT_INDEX_FILE',
  'GIT_OBJECT_DIRECTORY',
  'GIT_ALTERNATE_OBJECT_DIRECTORIES',
  'GIT_COMMON_DIR',
  'GIT_NAMESPACE',
];

/** Nothing may wait for a person: no prompt, pager or editor. And a look takes no lock that the person's own git needs. */
export function gitEnv(env: Environment, extra: Environment = {}, identity?: GitIdentity): NodeJS.ProcessEnv {
  const kept = Object.entries(env).filter(([name]) => !leadingAway.includes(name.toUpperCase()));
  return {
    ...Object.fromEntries(kept),
    GIT_TERMINAL_PROMPT: '0',
    GCM_INTERACTIVE: 'never',
    GIT_PAGER: 'cat',
    GIT_EDITOR: ':',
    GIT_OPTIONAL_LOCKS: '0',
    ...extra,
    ...(identity && {
      GIT_AUTHOR_NAME: identity.name,
      GIT_AUTHOR_EMAIL: identity.email,
      GIT_COMMITTER_NAME: identity.name,
      GIT_COMMITTER_EMAIL: identity.email,
    }),
  };
}
