import { signal } from '@preact/signals';
import type { GitHubView } from '../../../../../common/methods/github.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { openOutside } from '../../../foundation/platform.ts';

/** The company's sign-in at GitHub, as far as it was read. */
export const gitHubView = signal<GitHubView | undefined>(undefined);

export async function readGitHub(): Promise<GitHubView> {
  gitHubView.value = await rpc.call('github.status');
  return gitHubView.value;
}

/** The person enters the copied code on the page that opens. */
export async function startGitHubSignIn(): Promise<void> {
  gitHubView.value = await rpc.call('github.signIn');
  showGitHubCode();
}

export function showGitHubCode(): void {
  const view = gitHubView.peek();
  if (view?.state !== 'waiting') return;
  navigator.clipboard?.writeText(view.userCode).catch(() => {});
  openOutside(view.verificationUri);
}

export async function signOutOfGitHub(): Promise<void> {
  gitHubView.value = await rpc.call('github.signOut');
}
