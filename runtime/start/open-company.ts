import { guarded, guardedAsync } from '../../machine/log/log.ts';
import { askAfterRestore } from '../backup/restore/after-restore.ts';
import { deleteSpareCopies } from '../backup/restore/kept-copy.ts';
import { askAfterLostKey } from '../devices/lost-key.ts';
import { keepDefaultChats } from '../org/chats/direct/default-chats.ts';
import { queueFeedTasks } from '../prompts/feed/queue-feed-tasks.ts';
import { watchFirstAnswer } from '../prompts/onboarding/watch-first-answer.ts';
import { followMovedFolders } from '../security/follow-moved-folders.ts';
import { reviewCutOffImport } from '../security/secrets/import/import-review.ts';
import { watchGitHubSignIn } from '../server/github/hand-over-apps.ts';
import { startStarPrompt } from '../server/github/star-prompt.ts';
import { installFollowUp, wakeInstaller } from '../server/notices/install-follow-up.ts';
import { storeStartNotice } from '../server/notices/start-notice.ts';
import { sendUpdateNote } from '../server/notices/update-note.ts';
import { startOldDataTakeover } from '../server/old-data/start-old-data-takeover.ts';
import type { Services } from '../services.ts';
import { removeLeavingAccounts } from '../sync/kinds/tables/remove-synced-account.ts';
import { followZone } from '../tasks/schedules/follow-zone.ts';
import { startCompanyPicture } from '../tasks/watch/picture/company-picture.ts';
import { pictureModel } from '../tasks/watch/picture/picture-model.ts';
import type { LeftOpen } from './reconcile.ts';

interface OpenOptions {
  version: string;
  fakeEngine: boolean;
  leftOpen: LeftOpen;
  onStop(stop: () => void): void;
}

/** What a start owes the company before anybody can call: its first agent, its chats, and word of what happened. */
export function openCompany(services: Services, { version, fakeEngine, leftOpen, onStop }: OpenOptions): void {
  if (!fakeEngine) void services.posixShell.detect();
  guarded(services.log, 'chosen folders did not follow the home folder', () => followMovedFolders(services));
  // One that has just joined a company may not have its agents yet.
  const joins = services.host.app.start === 'join' || services.pcs.linked().length > 0;
  if (!joins) services.agents.ensureSeed();
  onStop(keepDefaultChats(services));
  services.rootMaps.start();
  onStop(followZone(services));
  onStop(startOldDataTakeover(services));
  onStop(watchFirstAnswer(services, () => queueFeedTasks(services)));
  onStop(startStarPrompt(services, () => services.github.token()));
  onStop(watchGitHubSignIn(services));
  if (!fakeEngine) onStop(startCompanyPicture(services, pictureModel(services)));
  takeUpAndTell(services, version, leftOpen);
  askAfterRestore(services);
  void guardedAsync(services.log, 'replaced data not deleted', () => deleteSpareCopies(services.paths.data));
  askAfterLostKey(services);
  guarded(services.log, 'import review not given', () => reviewCutOffImport(services));
  void removeLeavingAccounts(services);
  onStop(services.ownership.start());
}

/** The start notice comes last: it removes the install record and the old version, which the others read. */
function takeUpAndTell(services: Services, version: string, { runIds }: LeftOpen): void {
  const continued = services.ownership.recover({ interruptedRuns: runIds });
  guarded(services.log, 'install receipt not read', () => {
    const followUp = installFollowUp(services);
    if (followUp) wakeInstaller(services, followUp);
  });
  sendUpdateNote(services, version);
  guarded(services.log, 'start notice not stored', () => storeStartNotice(services, version, runIds.length, continued));
}
