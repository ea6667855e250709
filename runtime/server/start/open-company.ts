import { ifBuilt } from '../../not-built.ts';
import { keepDefaultChats } from '../../org/chats/direct/default-chats.ts';
import { guarded } from '../../storage/log/log.ts';
import { startCompanyPicture } from '../../tasks/watch/picture/company-picture.ts';
import { pictureModel } from '../../tasks/watch/picture/picture-model.ts';
import { watchGitHubSignIn } from '../github/hand-over-apps.ts';
import { startStarPrompt } from '../github/star-prompt.ts';
import { installFollowUp, wakeInstaller } from '../notices/install-follow-up.ts';
import { storeStartNotice } from '../notices/start-notice.ts';
import { sendUpdateNote } from '../notices/update-note.ts';
import { startOldDataTakeover } from '../old-data/start-old-data-takeover.ts';
import type { Services } from '../services.ts';
import type { LeftOpen } from './reconcile.ts';

interface OpenOptions {
  version: string;
  fakeEngine: boolean;
  leftOpen: LeftOpen;
  onStop(stop: () => void): void;
}

/** What a start owes the company before anybody can call: its first agent, its chats, and word of what happened. */
export function openCompany(s: Services, { version, fakeEngine, leftOpen, onStop }: OpenOptions): void {
  if (s.host.app.start !== 'join') s.org.ensureSeed();
  onStop(keepDefaultChats(s));
  onStop(startOldDataTakeover(s));
  onStop(startStarPrompt(s, async () => ifBuilt(s.github)?.token()));
  onStop(watchGitHubSignIn(s));
  if (!fakeEngine && ifBuilt(s.router)) onStop(startCompanyPicture(s, pictureModel(s)));
  takeUpAndTell(s, version, leftOpen);
  onStop(s.ownership.start());
}

/** The start notice comes last: it removes the install record and the old version, which the others read. */
function takeUpAndTell(s: Services, version: string, { runIds }: LeftOpen): void {
  const continued = s.ownership.recover({ interruptedRuns: runIds });
  guarded(s.log, 'install receipt not read', () => {
    const followUp = installFollowUp(s);
    if (followUp) wakeInstaller(s, followUp);
  });
  sendUpdateNote(s, version);
  guarded(s.log, 'start notice not stored', () => storeStartNotice(s, version, runIds.length, continued));
}
