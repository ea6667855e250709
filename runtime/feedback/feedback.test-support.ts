import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { newTeamKeyPair, openSealed } from '../../common/feedback/sealed-report.ts';
import { asObject } from '../../common/json.ts';
import { FakeDocumentStore } from '../../fakes/document-store.ts';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { testServices } from '../../tests/support/test-services.ts';

/** A runtime whose reports go to a document store on this machine, and the team's key to open them. */
export async function feedbackRuntime() {
  const store = new FakeDocumentStore();
  await store.listen();
  onTestFinished(() => store.close());
  const team = await newTeamKeyPair();
  const folder = tempFolder();
  const receiverFile = join(folder, 'receiver.json');
  writeFileSync(receiverFile, JSON.stringify(store.receiver(team.publicKey)));
  const services = await testServices({}, { OSTREL_FEEDBACK_RECEIVER: receiverFile });
  store.now = () => services.clock.now();

  /** What the reports in the store say. */
  async function opened(): Promise<Record<string, unknown>[]> {
    const letters = [...store.documents].filter(([path]) => path.startsWith('feedback/'));
    return Promise.all(
      letters.map(async ([, { fields }]) => {
        const sealed = Buffer.from(String(asObject(fields.sealed).bytesValue), 'base64');
        return JSON.parse(Buffer.from(await openSealed(team.privateKey, new Uint8Array(sealed))).toString());
      }),
    );
  }
  return { services, store, team, folder, receiverFile, opened };
}
