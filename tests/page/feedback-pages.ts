import { cpSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { BrowserContext, BrowserContextOptions } from 'playwright-core';
import { publicDocumentStore } from '../../common/feedback/receiver.ts';
import { distDir } from '../../scripts/folders.ts';
import { maker } from '../feedback/maker.ts';
import { launchRuntime } from '../support/runtime.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { newProfile, openPage } from './browser.ts';
import { firstChat, launchSetUpRuntime } from './chat-page.ts';

/** The pages of a build that sends its feedback to this receiver. */
export function pagesFor({ publicKey, project, apiKey }: Record<string, string>): string {
  const folder = tempFolder();
  cpSync(join(distDir, 'ui'), folder, { recursive: true });
  const page = join(folder, 'index.html');
  const receiver = `<meta name="ot-feedback" content="${publicKey} ${project} ${apiKey}">`;
  writeFileSync(page, readFileSync(page, 'utf8').replace('</head>', `${receiver}</head>`));
  return folder;
}

interface FeedbackPages {
  screen?: BrowserContextOptions;
  fake?: boolean;
  profile?: BrowserContext;
}

/** A chat in the page of a build that sends feedback, and the maker's own PC, which has that build once it is restarted. */
export async function openFeedbackPages({ screen, fake, profile: given }: FeedbackPages = {}) {
  const { store, teamPc, env } = await maker();
  const ui = pagesFor(JSON.parse(readFileSync(env.OSTREL_FEEDBACK_RECEIVER, 'utf8')));
  const runtime = await launchSetUpRuntime({ env, ui, fake });
  const { chatId } = await firstChat(runtime);
  const profile = given ?? (await newProfile(screen));
  const mailbox = { reached: true };
  const leadToMailbox = (from: BrowserContext) =>
    from.route(`${publicDocumentStore}/**`, async (route) => {
      if (!mailbox.reached) return route.abort();
      const { pathname, search } = new URL(route.request().url());
      const answer = await fetch(store.url + pathname + search, { method: 'POST', body: route.request().postData() });
      return route.fulfill({ status: answer.status, headers: { 'access-control-allow-origin': '*' } });
    });
  await leadToMailbox(profile);
  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile });
  await page.locator('[role=log][aria-busy=false]').waitFor();
  const letters = () => [...store.documents.keys()].filter((path) => path.startsWith('feedback/'));
  async function restartTeamPc() {
    await teamPc.stop();
    return launchRuntime({ data: teamPc.data, env, ui });
  }
  return { runtime, teamPc, restartTeamPc, store, mailbox, leadToMailbox, letters, profile, page, chatId };
}
