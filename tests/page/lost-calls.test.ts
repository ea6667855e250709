import { expect, onTestFinished, test } from 'vitest';
import { LiveService } from '../../fakes/live-voice/live-service.ts';
import { openPage } from './browser.ts';
import { ChatPage, firstChat, launchSetUpRuntime } from './chat-page.ts';
import { FaultyLink } from './faulty-link.ts';
import { keepTrack, say, silence, speakingProfile } from './microphone.ts';

test.each(['gpt-live', 'talker'])(
  'a short break of the link leaves a call with %s as it was; a dead runtime ends it',
  async (engine) => {
    const provider = await LiveService.start({});
    onTestFinished(() => provider.close());
    const runtime = await launchSetUpRuntime();
    await runtime.call('settings.update', {
      routing: { allowPaidFallback: true },
      voice: { realtime: 'auto', engine },
    });
    await runtime.call('accounts.add', {
      provider: 'openai',
      baseUrl: `${provider.baseUrl}/v1`,
      apiKey: 'made-up-key',
    });
    const { chatId } = await firstChat(runtime);
    say(silence(60));
    const profile = await speakingProfile();
    await profile.route('**/turn/*.onnx', (request) => request.fulfill({ body: '' }));
    const link = await FaultyLink.into(profile);
    const page = await openPage(runtime, { route: `/chat/${chatId}`, profile });
    await page.evaluate(keepTrack);
    await new ChatPage(page).loaded();
    await page.getByRole('button', { name: 'Call', exact: true }).click();
    await page
      .getByRole('dialog')
      .getByRole('button', { name: /^Call / })
      .click();
    const running = async () => (await runtime.call('calls.live')).calls.map(({ state }) => state);
    await expect.poll(running).toEqual(['running']);
    await page.getByRole('button', { name: 'End voice' }).waitFor();

    await link.cut();
    await page.waitForTimeout(3000);
    link.mend();
    // The runtime holds the seat of a device that is gone for ten seconds.
    await page.waitForTimeout(11_000);
    expect(await running()).toEqual(['running']);
    expect(await page.evaluate('stillOpen()')).toContain('a microphone');

    await runtime.stop('SIGKILL');
    await expect.poll(() => page.evaluate('stillOpen()')).not.toContain('a microphone');
  },
);
