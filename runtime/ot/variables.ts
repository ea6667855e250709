/** What tells an `ot` which company it calls, for which agent, and where a call's sound goes. */
export const otVariables = {
  data: 'TAMSEL_DATA',
  agent: 'TAMSEL_AGENT',
  proof: 'TAMSEL_AGENT_PROOF',
  audioPort: 'TAMSEL_AUDIO_PORT',
} as const;
