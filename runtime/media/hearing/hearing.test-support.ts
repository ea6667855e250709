import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { vi } from 'vitest';
import { speechModels } from '../../../common/models/local-speech-models.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import { hourMs } from '../../../common/time/durations.ts';
import type { MediaProvider, MediaRequest } from '../../../fakes/media-provider/media-provider.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { testMediaProvider } from '../../../tests/support/test-media-provider.ts';
import { testModelServer } from '../../../tests/support/test-model-server.ts';
import { createEngines } from '../../engines/create-engines.ts';
import { anAccount, aWindow } from '../../models/accounts/account.test-support.ts';
import { aModel } from '../../models/catalog/catalog.test-support.ts';
import { CatalogIndex } from '../../models/catalog/catalog-index.ts';
import type { Environment } from '../../outside/addresses.ts';
import { toneWav } from '../audio/audio.test-support.ts';
import type { LocalSpeech } from '../speech/local-speech.ts';

export const transcriptions = /\/audio\/transcriptions$/;

/** A scripted provider with one transcription model. Unless told otherwise it hears "Hello there." */
export async function transcriptionProvider(): Promise<MediaProvider> {
  const provider = await testMediaProvider();
  provider.models = ['whisper-1'];
  return provider;
}

/** The fields of an upload, the file as "<name> <type>". */
export async function formFields({ body, headers }: MediaRequest): Promise<Record<string, string>> {
  const sent = new Response(new Uint8Array(body), { headers: { 'content-type': headers['content-type'] ?? '' } });
  const fields = [...(await sent.formData())];
  return Object.fromEntries(
    fields.map(([key, value]) => [key, typeof value === 'string' ? value : `${value.name} ${value.type}`]),
  );
}

/** The test company with real engines, and a way to set up each way to hear. `plan` plays the ChatGPT plan. */
export async function hearingCompany(env?: Environment) {
  const plan = await transcriptionProvider();
  const company = await testCompany({}, { TAMSEL_CHAT_GPT: plan.baseUrl, ...env });
  const { services } = company;
  const { accounts, catalog, settings } = services;
  services.engines = createEngines(services, { fake: false });
  const models: CatalogModel[] = [];
  vi.spyOn(catalog, 'index').mockImplementation(() => new CatalogIndex(models));
  vi.spyOn(catalog, 'refresh').mockResolvedValue();
  let pitch = 200;
  return {
    ...company,
    plan,
    /** Each call gives another file. */
    record: (bytes = toneWav(pitch++), name = 'note.wav') => services.files.put(bytes, name),
    /** A transcription service on a paid key, chosen in the settings. */
    async service() {
      const provider = await transcriptionProvider();
      const { id } = await accounts.add({
        provider: 'compatible',
        baseUrl: provider.baseUrl,
        apiKey: provider.key,
        label: 'Dana Ortiz',
      });
      await accounts.checkNow(id);
      models.push(aModel('compatible:whisper-1', { accounts: [id], functions: ['stt'] }));
      settings.update({ routing: { stt: 'compatible:whisper-1', allowPaidFallback: true } });
      return provider;
    },
    /** A free chat model that takes audio. */
    async listener() {
      const server = await testModelServer({ keys: [], models: ['voxtral'] });
      const { id } = await accounts.add({ provider: 'compatible', baseUrl: server.baseUrl });
      await accounts.checkNow(id);
      models.push(aModel('compatible:voxtral', { accounts: [id] }));
      return server;
    },
    /** Gives the function that writes a token into the login. */
    signIn() {
      const home = join(services.paths.temp, 'codex');
      mkdirSync(home, { recursive: true });
      const limits = { readAt: services.clock.now(), windows: [aWindow('5h', 10, services.clock.now() + hourMs)] };
      accounts.save(anAccount({ id: 'codex', provider: 'codex', auth: 'cli', plan: 'plus', home, limits }));
      const write = (token: string) =>
        writeFileSync(
          join(home, 'auth.json'),
          JSON.stringify({ tokens: { access_token: token, account_id: 'chatgpt-1' } }),
        );
      write('first-token');
      return write;
    },
    /** Codex renews its login by running this. */
    renewBy(renew: () => void) {
      const channel = { hold: () => () => {}, request: async () => renew() };
      vi.spyOn(services.engines, 'has').mockReturnValue(true);
      vi.spyOn(services.engines, 'get').mockReturnValue({ realtime: async () => channel } as never);
    },
    local(hear: LocalSpeech['hear']) {
      Object.assign(services.localSpeech, { sttModel: () => speechModels[0], hear });
    },
  };
}
