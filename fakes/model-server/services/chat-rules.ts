import { asObjects, isPlainObject } from '../../../common/json.ts';
import { answersWithCalls, callsOf, hasArguments, hasForeignField } from './chat-body.ts';
import { type Rule, rule } from './service.ts';

const ownFields = ['reasoning_content', 'reasoning_details', 'reasoning', 'extra_content'];

/** What every service that speaks chat completions demands, beside the pairing of calls and results. */
export const chatRules: Rule[] = [
  rule(400, "Invalid value for 'content': expected a string, got null.", ({ body }) =>
    asObjects(body.messages).some((message) => message.content === null && callsOf(message).length === 0),
  ),
  rule(400, 'Function call arguments must be a valid JSON object.', ({ body }) =>
    answersWithCalls(body).some((message) => !callsOf(message).every(hasArguments)),
  ),
  rule(400, 'Tool parameters must be a JSON schema of type object.', ({ body }) =>
    asObjects(body.tools).some(({ function: tool }) => !isPlainObject(tool)),
  ),
];

/** For a service whose streams say without being asked what they cost. */
export const noStreamOptions: Rule = rule(422, 'Extra inputs are not permitted: stream_options', ({ body }) => {
  return 'stream_options' in body;
});

/** For a service that refuses the fields in which another one keeps its model's thoughts. */
export function noForeignFields(message: string, status = 400, taken: string[] = []): Rule {
  const foreign = ownFields.filter((field) => !taken.includes(field));
  return rule(status, message, ({ body }) => hasForeignField(body, foreign));
}
