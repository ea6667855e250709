import { elementScript } from '../../../common/in-page/page-script.ts';
import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import type { SidePage } from '../page/side-page.ts';

interface Asked {
  /** Of those that this session draws; else the outermost one. */
  frame?: string;
  timeoutMs?: number;
}

/** Runs scripts in our world of a page, which the page's own scripts don't see. */
export abstract class ScriptRunner {
  abstract send(method: string, params?: JsonObject, timeoutMs?: number): Promise<JsonObject>;
  /** The id of our world in a frame. */
  abstract world(frame?: string): Promise<number>;

  /** What our page script offers. */
  async ask<Name extends keyof SidePage>(
    name: Name,
    given: Parameters<SidePage[Name]>,
    asked?: Asked,
  ): Promise<Awaited<ReturnType<SidePage[Name]>>> {
    const values = given.map((value) => JSON.stringify(value) ?? 'undefined');
    const answer = await this.inWorld(`__otSide.${name}(${values.join(', ')})`, asked);
    return answer as Awaited<ReturnType<SidePage[Name]>>;
  }

  async inWorld(expression: string, { frame, timeoutMs }: Asked = {}): Promise<unknown> {
    const options = { contextId: await this.world(frame), returnByValue: true, awaitPromise: true };
    return givenBy(await this.send('Runtime.evaluate', { expression, ...options }, timeoutMs)).value;
  }

  /** Runs in the outermost document, and may be handed much. */
  async callInWorld<Given extends unknown[], Result>(
    main: (...given: Given) => Result,
    ...given: Given
  ): Promise<Awaited<Result>> {
    const options = {
      executionContextId: await this.world(),
      functionDeclaration: String(main),
      arguments: given.map((value) => ({ value })),
      returnByValue: true,
      awaitPromise: true,
    };
    return givenBy(await this.send('Runtime.callFunctionOn', options)).value as Awaited<Result>;
  }

  /** The object id of an element, in our world of its frame. */
  async element(
    node: { backendNodeId?: number; nodeId?: number },
    objectGroup: string,
    frame?: string,
  ): Promise<string> {
    const executionContextId = await this.world(frame);
    const { object } = await this.send('DOM.resolveNode', { ...node, executionContextId, objectGroup });
    const objectId = asText(asObject(object).objectId);
    if (!objectId) throw new Error('The element is not there any more.');
    return objectId;
  }

  /** Runs on an element. `main` travels as a text: beside the page it knows only what it is handed. */
  async callOn<Given extends unknown[], Result>(
    objectId: string,
    main: (element: Element | null, ...given: Given) => Result,
    ...given: Given
  ): Promise<Awaited<Result>> {
    const options = { functionDeclaration: onThis(main, given), returnByValue: true, awaitPromise: true };
    return givenBy(await this.send('Runtime.callFunctionOn', { objectId, ...options })).value as Awaited<Result>;
  }

  /** The same for what can't leave the page: its object id, in the group of the element. */
  async objectOf<Given extends unknown[]>(
    objectId: string,
    main: (element: Element | null, ...given: Given) => unknown,
    ...given: Given
  ): Promise<string | undefined> {
    const functionDeclaration = onThis(main, given);
    const result = givenBy(await this.send('Runtime.callFunctionOn', { objectId, functionDeclaration }));
    return asText(result.objectId) || undefined;
  }
}

function onThis<Given extends unknown[]>(main: (element: Element | null, ...given: Given) => unknown, given: Given) {
  return `function () { return (${elementScript(main, ...given)})(this); }`;
}

function givenBy({ result, exceptionDetails }: JsonObject): JsonObject {
  if (exceptionDetails === undefined) return asObject(result);
  const { exception, text } = asObject(exceptionDetails);
  throw new Error(asText(asObject(exception).description) || asText(text) || 'The page script failed.');
}
