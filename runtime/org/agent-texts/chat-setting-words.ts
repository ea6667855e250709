import type { ChatSettings, Conversation } from '../../../common/records/conversation.ts';
import { joined } from '../../../common/text/wording.ts';

type Words = ((settings: ChatSettings) => string | false) | typeof untold;

/** It changes nothing for whoever writes there, or they learn it otherwise. */
const untold = 'untold';

/** What each setting of a chat means for the agents in it. They read it wherever they read of the chat, and voices in its calls. */
const settingWords: Readonly<Record<keyof ChatSettings, Words>> = {
  system: untold,
  room: untold,
  calls: untold,
  defaultRoom: untold,
  hiddenFromList: untold,
  direct: untold,
  directPair: untold,
  wasDirect: untold,
  peopleChat: untold,
  // Its title names them.
  mailboxes: untold,
  // That messenger's chat may be the person's own, on their phone.
  bridged: ({ bridged }) => bridged === true && 'it goes on in a messenger, where others may read along',
  parentId: untold,
  namedBy: untold,
  image: untold,
  // Only what is theirs to answer wakes them.
  replyModes: untold,
  notifications: untold,
  sound: untold,
  history: ({ history }) => history === 'full' && 'whoever is added later reads all of it',
  models: untold,
  modelHints: untold,
  efforts: untold,
  temperatures: untold,
  suggestedAt: untold,
};

/** Empty where nothing is to be said. */
export function chatSettingWords({ settings }: Pick<Conversation, 'settings'>): string {
  return joined(
    '; ',
    Object.values(settingWords).map((words) => words !== untold && words(settings)),
  );
}
