import { reading, repeatable } from './method.ts';

/** It never holds the token. `noApp`: nobody can sign in here, for GitHub knows this copy of Tamsel by no client id. */
export type GitHubView =
  | { state: 'signed-in'; login: string; at: number }
  | { state: 'waiting'; userCode: string; verificationUri: string; expiresAt: number }
  | { state: 'signed-out'; error?: string; noApp?: boolean };

/** The vault entry that holds the token. */
export const githubSecretId = 'nzz_qccyma-fnyipl';

export const githubMethods = {
  'github.status': reading<GitHubView>().takesOnly("The state of the company's GitHub sign-in."),
  'github.signIn': repeatable<GitHubView>().takesOnly(
    'Starts the GitHub sign-in, and gives the code to enter on GitHub.',
  ),
  'github.signOut': repeatable<GitHubView>().takesOnly(
    'Stops a running GitHub sign-in, or signs out and deletes the token.',
  ),
};
