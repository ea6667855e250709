import { keepThoughtTool } from '../../tools/keep-thought-tool.ts';
import type { CompanionTool } from './loop-context.ts';
import { loopKnowledgeFind, loopKnowledgeOpen } from './tools/knowledge.ts';
import { loopMemoryBrowse, loopMemoryForget, loopMemoryRead, loopMemoryWrite } from './tools/memory.ts';
import { loopAgentTell, loopDone } from './tools/tell-and-done.ts';
import { loopVectorEmbed, loopVectorSearch } from './tools/vectors.ts';
import { loopVoiceWords } from './tools/voice-words.ts';

const thoughtKeep: CompanionTool = {
  ...keepThoughtTool,
  run: ({ text }, { services, agent }) => keepThoughtTool.run(services, agent, text),
};

export const companionTools: readonly CompanionTool[] = [
  loopVectorSearch,
  loopVectorEmbed,
  loopMemoryBrowse,
  loopMemoryRead,
  loopMemoryWrite,
  loopMemoryForget,
  thoughtKeep,
  loopKnowledgeFind,
  loopKnowledgeOpen,
  loopVoiceWords,
  loopAgentTell,
  loopDone,
];
