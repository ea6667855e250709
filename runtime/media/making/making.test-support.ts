import type { Account } from '../../../common/records/account.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { testMediaProvider } from '../../../tests/support/test-media-provider.ts';
import type { Engine } from '../../engines/contract/engine.ts';
import type { EngineRequest, EngineResult } from '../../engines/contract/engine-request.ts';
import { createEngines } from '../../engines/create-engines.ts';
import { anAccount, aWindow } from '../../models/accounts/account.test-support.ts';
import { sample } from '../samples.test-support.ts';

export type CodexTurn = (request: EngineRequest) => Promise<Partial<EngineResult>>;

export const madePicture = {
  files: [{ name: '1.png', mime: 'image/png', dataBase64: sample('picture.png').toString('base64') }],
};

/** Mara in a chat, with paid use allowed and a scripted provider that no account uses yet. */
export async function makingCompany() {
  const company = await testCompany();
  const provider = await testMediaProvider();
  const { services, mara } = company;
  const { accounts, catalog, settings, engines, clock } = services;
  settings.update({ routing: { allowPaidFallback: true } });
  const chatId = company.chat([mara]);
  const realEngines = createEngines(services, { fake: false });
  const codex = { turns: [] as EngineRequest[], deleted: [] as string[], play: (async () => madePicture) as CodexTurn };
  const codexEngine: Engine = {
    id: 'codex',
    caps: {},
    listModels: async () => ['raze-9', 'raze-10', 'big'].map((model) => ({ model, name: model, efforts: [] })),
    checkAccount: async () => ({ state: 'ok' }),
    async run(request) {
      codex.turns.push(request);
      return { text: '', stop: 'done', ...(await codex.play(request)) };
    },
    deleteSession: async (_, ref) => String(codex.deleted.push(ref)),
    dispose: async () => {},
  };
  engines.get = (id) => (id === 'codex' ? codexEngine : realEngines.get(id));
  engines.has = (id) => id === 'codex' || realEngines.has(id);
  return {
    ...company,
    provider,
    codex,
    chatId,
    call: toolsOf(services, mara, { conversationId: chatId }),
    spent: () => services.spend.list().map(({ amount, ref }) => [amount, ref]),
    async connect(name: string): Promise<string> {
      const baseUrl = provider.baseUrl + (name === 'google' ? '/openai' : '');
      const { id } = await accounts.add({ provider: name, baseUrl, apiKey: provider.key });
      await accounts.checkNow(id);
      await catalog.refresh({ force: true });
      return id;
    },
    /** A ChatGPT plan with room left, whose turns `codex.play` plays. */
    async signInToCodex(): Promise<Account> {
      const limits = { readAt: clock.now(), windows: [aWindow('5h', 10, clock.now() + hourMs)] };
      const account = accounts.save(
        anAccount({ id: 'plan', provider: 'codex', auth: 'cli', plan: 'plus', home: tempFolder(), limits }),
      );
      await catalog.refresh({ force: true });
      return account;
    },
  };
}
