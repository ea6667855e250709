import type { WireName } from '../../fakes/model-server/model-request.ts';
import type { ModelServerOptions } from '../../fakes/model-server/model-server.ts';
import { talk } from '../turns/talk.ts';
import type { RuntimeOptions } from './runtime-process.ts';
import { connectScriptedModel, modelOfWire } from './scripted-company.ts';
import { testModelServer } from './test-model-server.ts';

/**
 * The built runtime without the fake engine, a page that follows its first agent, and a scripted model connected to
 * it. The test plays the model: `model.reply([{ tool: 'files.list' }], 'Done.')`.
 */
export async function talkToModel(
  wire: WireName = 'chat',
  { server, ...options }: Partial<RuntimeOptions> & { server?: ModelServerOptions } = {},
) {
  const model = await testModelServer({ models: [modelOfWire[wire]], ...server });
  const company = await talk({ ...options, fake: false });
  return { ...company, model, accountId: await connectScriptedModel(company.runtime, model, wire) };
}
