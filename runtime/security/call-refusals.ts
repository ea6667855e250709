import { capitalized } from '../../common/text/cut-text.ts';
// What an agent or a script reads when its call into the runtime is refused.

export function personOnlyRefusal(method: string, person: string): string {
  switch (method) {
    case 'security.answer':
      return `Answering a security request is ${person}'s own step; their answer reaches me as a wake.`;
    case 'security.saveTopic':
      return `${capitalized(person)} saves the security texts in Settings › Security. In Trust AI mode I change an agreement in its file under security/trust/ when ${person} clearly wants that change.`;
    case 'settings.update':
      return `The security mode and its switches are ${person}'s; they change them in Settings › Security.`;
    default:
      return `${method} is ${person}'s own step: the app takes it only from ${person} themselves – Tamsel's window or their phone –, never from a ot or a script. I tell ${person} what it is for, and they do it there.`;
  }
}

export function securityTodoRefusal(person: string): string {
  return `This to-do is ${person}'s answer to a security request; it ends when they answer it – on their Tasks page or in Settings › Security –, and their answer reaches me as a wake.`;
}

export function noAgentRefusal(label: string, person: string): string {
  return `${label} is closed on this PC for a call that names no agent (a ot without its agent, a script with the token from runtime.json): there is nobody the app could ask ${person} for. An agent's own ot asks ${person}; ${person} does it in Tamsel.`;
}

export const companiesToolRefusal =
  "companies.tool carries another company's tool calls into this one; my own tools I call directly, where the app checks them for me.";
