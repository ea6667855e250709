import type { ReadOf } from '../../../../common/fields/fields.ts';
import { is } from '../../../../common/fields/is.ts';
import { avatarColorCount } from '../../../../common/org/avatars.ts';
import { type AgentVoice, homeMax } from '../../../../common/records/agent.ts';
import { voiceEngineIds, voiceEngineLabels } from '../../../../common/records/voice-offer.ts';
import { voiceTraits } from '../../../models/voices/voice-offers.ts';
import { textChanges } from '../../../tools/text-changes.ts';
import { filledText } from '../../../tools/tool-fields.ts';

const heedingSpeed = voiceEngineIds
  .flatMap((id) => {
    const limits = voiceTraits[id].speeds;
    return limits === 'none' ? [] : `${voiceEngineLabels[id]} (clamped there to ${limits.join(' to ')})`;
  })
  .join(', ');

const voiceFields = {
  name: is.text(40).maybe(),
  speed: is.number(0.25, 4).maybe(),
} satisfies Record<keyof AgentVoice, unknown>;

export const agentUpdateFields = {
  agentId: is.text().maybe().about('Default me.'),
  name: filledText(60).maybe(),
  role: is.text(120).maybe(),
  instructions: textChanges
    .maybe()
    .about(
      'Changes in my own SYSTEM.md: my role and what I have here. The app puts the standard "# How I work" on top of it each turn; my own "# How I work" as its first part stands instead.',
    ),
  mode: is.text().maybe().about('Default mode.'),
  skills: is.list(is.text(), 50).maybe().about("Skills that it gets beyond its mode's and those it has."),
  dropSkills: is.list(is.text(), 50).maybe().about('Of these, the ones it has no more.'),
  team: is.text().maybe(),
  effort: is
    .oneOf(['auto', 'none', 'low', 'medium', 'high', 'xhigh', 'max'])
    .maybe()
    .about("For all its turns; auto: each turn's work sets it."),
  model: is
    .text()
    .maybe()
    .about(
      "The model it settles on, from its next context on, until it, its lead or the person names another; '' means automatic (its kind settles it: leading on the frontier tier, executing on the strong one).",
    ),
  device: is
    .integer(1)
    .maybe()
    .about(
      "The number of the PC it works on: on one of the person's own PCs its turns run there too, with its record; elsewhere its computer, browser and phone tools use it.",
    ),
  homes: is
    .list(is.integer(1), 20)
    .maybe()
    .about(
      "The person's own PCs it is at home on; [] (the default) means all of them, also one linked later; only the number of the PC it works on means it waits for that one.",
    ),
  managerId: is.text().maybe().about("'' = the person; this way I hand my team over."),
  spaceId: is.text().maybe(),
  avatar: is
    .record({
      color: is.integer(0, avatarColorCount - 1).maybe(),
      emoji: is.text(16).maybe(),
      fileId: is.text().schema({ minLength: 64, maxLength: 64 }).maybe(),
    })
    .maybe()
    .about(
      "Emoji ('' gives initials), color, or the file id of a portrait my run made; a photo the person chose stays.",
    ),
  look: is.text(240).maybe().about("Its look line: at least two things visible at thumbnail size; '' clears it."),
  voice: is
    .record(voiceFields)
    .maybe()
    .about(
      `{} restores defaults. Names depend on the voice engine; speed is used by ${heedingSpeed} and ignored by the others.`,
    ),
  home: is
    .text(homeMax)
    .maybe()
    .about("The project folder its turns start in, whose skills it then sees; '' means none."),
  reason: is.text(300).maybe(),
};

export type AgentUpdateArgs = ReadOf<typeof agentUpdateFields>;
