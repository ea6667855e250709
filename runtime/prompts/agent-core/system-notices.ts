import type { SystemFileNotice, SystemFileProblem } from '../../../common/records/agent-folder-info.ts';

const texts: Record<SystemFileProblem, string> = {
  missing:
    'SYSTEM.md is missing. The app writes it again from the text it read last; removed while the app was closed, this agent has no instructions until the file is back or they are saved again.',
  empty:
    "SYSTEM.md is empty and is not used: the text read last stays in use. The instructions are cleared in the agent's profile.",
  'too-large': 'SYSTEM.md is longer than 60,000 characters and is not used. The text read last stays in use.',
  'not-text': 'SYSTEM.md is not UTF-8 text and is not used. The text read last stays in use.',
  unreadable: 'SYSTEM.md could not be read (or is a link instead of a file). The text read last stays in use.',
  unwritable: 'SYSTEM.md could not be written, so the edit was not saved. The instructions read last stay in use.',
  'no-folder': "This agent's id cannot be used as a folder name, so it has no SYSTEM.md and no instructions.",
};

export function systemNotice({ problem, at }: Omit<SystemFileNotice, 'text'>): SystemFileNotice {
  return { problem, text: texts[problem], at };
}
