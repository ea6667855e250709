import { is } from '../fields/is.ts';
import type { StoredFile } from '../records/stored-file.ts';
import type { Ok } from './method.ts';
import { method, reading } from './method.ts';
import { taskField } from './task-fields.ts';

/** A mini-app in an agent's line. */
interface MadeApp {
  messageId: string;
  blockIndex: number;
  conversationId: string;
  title?: string;
  authorId: string;
  createdAt: number;
}

const block = { messageId: is.id, blockIndex: is.integer(0, 9999) };

export const blockMethods = {
  'blocks.answer': method<Ok & { taskId?: string }>().takes('Answers an ask block or a mini-app to-do.', {
    ...block,
    answer: taskField.answer,
    clientId: taskField.clientId,
    doneCount: taskField.doneCount,
    wording: taskField.wording,
    pasted: taskField.pasted,
  }),
  'blocks.state': method<{ state: unknown }>().takes("Reads a block's state, or stores the one given.", {
    ...block,
    state: is.anything(),
    age: is.integer(0).maybe().about('For how many milliseconds it has waited: a newer state stays.'),
  }),
  'blocks.apps': reading<MadeApp[]>().takes('Lists the mini-apps that agents have made, the newest first.'),
  'blocks.appHtml': reading<{ html: string }>().takes("Gives a mini-app's HTML.", block),
  'blocks.sandboxUrl': reading<{ url: string; expiresAt: number }>().takes(
    'Gives a short-lived address of a mini-app.',
    block,
  ),
  'blocks.sandboxDoc': reading<{ html: string; policy: string }>().takes(
    "Gives a mini-app's page and the policy to frame it with.",
    block,
  ),
  'blocks.event': method().takes("Wakes a mini-app's agent with an event.", {
    ...block,
    name: is.text(64),
    data: is.anything(),
  }),
  'blocks.file': method<{ file: StoredFile; count: number; bytes: number }>().takes(
    'Hands an uploaded file back from a mini-app to-do.',
    {
      ...block,
      fileId: is.text(64),
    },
  ),
};
