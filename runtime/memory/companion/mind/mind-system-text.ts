import { attempt } from '../../../../common/attempt.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import { languageName } from '../../../../common/text/language-name.ts';
import type { Services } from '../../../services.ts';
import { newestThoughts } from '../../thoughts.ts';
import { headed, paragraphs, shownText } from '../texts.ts';
import { besideBrief } from './agent-brief.ts';
import type { AgentMind } from './agent-mind.ts';
import { mindPrompt } from './mind-prompt.ts';

const maxSkills = 60;

/** What opens a conversation. The skills get their numbers here. */
export function mindSystemText(
  services: Services,
  mind: AgentMind,
  about: { agent: Agent; mode?: string },
  folders: readonly string[],
): string {
  const { id } = about.agent;
  const code = attempt(() => services.settings.get().profile.language);
  const language = code && languageName(code);
  const skills = (attempt(() => services.skills.list(id)) ?? []).slice(0, maxSkills).map(({ name, description }) => {
    const number = mind.show({ key: `skill:${name}`, open: `knowledge.open "${name}"` });
    return services.secrets.redact(`#${number} ${name} – ${shownText(services, description, 140)}`);
  });
  return paragraphs(
    mindPrompt,
    language &&
      `The person's language is ${language}, so my why and my pointers are in ${language}; a note keeps the language of the exchange.`,
    besideBrief(services, about),
    headed('# Where the memory it reads lies (folder – what it holds):', folders.join('\n') || '(nothing yet)'),
    headed(`# Its skills (${skills.length}):`, skills.join('\n') || '(none)'),
    // A value may have become a secret since the thought was kept.
    headed('# My newest kept thoughts:', services.secrets.redact(newestThoughts(services, id))),
  );
}
