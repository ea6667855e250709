import { testCompany } from '../../../tests/support/test-company.ts';
import { sample } from '../samples.test-support.ts';

/** The test company, with a chat of Mara and one of Theo. */
export async function mediaCompany() {
  const company = await testCompany();
  const { services, chat, say, mara, theo } = company;
  const [marasChat, theosChat] = [chat([mara]), chat([theo], { title: 'Other' })];
  return {
    ...company,
    marasChat,
    theosChat,
    /** Stores the file, attaches it to a line and waits for its facts. */
    async post(name: string, { bytes = undefined as Buffer | undefined, to = marasChat } = {}) {
      const { id, mime, size } = await services.files.put(bytes ?? sample(name), name);
      const line = say(to, `Here is ${name}`, { attachments: [{ fileId: id, name, mime, size }] });
      await services.media.idle();
      return { fileId: id, lineId: line.id };
    },
  };
}
