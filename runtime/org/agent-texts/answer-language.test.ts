import { expect, test } from 'vitest';
import { danasCompany } from '../../../tests/support/test-company.ts';
import { outsideInstructions } from '../../calls/voices/outside-texts.ts';
import { voiceBrief } from '../../calls/words/brief/voice-brief.ts';
import { talkerVoicePrompt } from '../../calls/words/talker/talker-prompt.ts';
import { openState } from '../../calls/work/live-call.test-support.ts';
import { promptRequest } from '../../prompts/sections/prompt.test-support.ts';
import { answerLanguage } from './answer-language.ts';

test('nothing that an agent or its voice is told says by itself in which language it answers', async () => {
  const { services, mara, chat } = await danasCompany();
  const [room, { inWriting, inLiveVoice, inFreeVoice, withOutsiders }] = [chat([mara]), answerLanguage(services)];
  const call = { state: openState(room, [{ agentId: mara, name: 'Mara' }]), voices: new Map() };
  const prompt = (language: 'same' | 'english') => {
    services.settings.update({ ai: { language } });
    return services.prompts.prompt(promptRequest(services, mara, { conversationId: room })).stable;
  };
  const told: [text: string, rule: string][] = [
    [prompt('same'), inWriting],
    [prompt('english'), inWriting],
    [voiceBrief(services, call, '', { line: () => undefined }), inLiveVoice],
    [talkerVoicePrompt(services, mara, room), inFreeVoice],
    [outsideInstructions(services, mara, room), withOutsiders],
  ];
  for (const [text, rule] of told) {
    expect(text).toContain(rule);
    expect(text.replaceAll(rule, '')).not.toMatch(/the language (?:I|they|the person|the other side)\b/);
  }
});
