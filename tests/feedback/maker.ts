import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { FakeDocumentStore } from '../../fakes/document-store.ts';
import { ot } from '../support/ot.ts';
import { launchRuntime } from '../support/runtime.ts';
import { tempFolder } from '../support/temp-folder.ts';

/** The maker's cloud project, a PC of the maker's team that receives, and the environment of a build that sends. */
export async function maker() {
  const store = new FakeDocumentStore();
  await store.listen();
  onTestFinished(() => store.close());
  const folder = tempFolder();
  const [receiverFile, keyFile] = [join(folder, 'receiver.json'), join(folder, 'key.json')];
  const receiver = store.receiver('A'.repeat(43));
  writeFileSync(receiverFile, JSON.stringify(receiver));
  writeFileSync(keyFile, store.keyFile());
  const env = { OSTREL_FEEDBACK_RECEIVER: receiverFile };
  const teamPc = await launchRuntime({ env });
  const { code, said } = await ot(teamPc, ['feedback', 'setup', receiver.project, receiver.apiKey, keyFile]);
  if (code !== 0) throw new Error(said);
  return { store, teamPc, env };
}
