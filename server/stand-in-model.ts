import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Message } from './model.ts';

/** A model server with prepared replies, for tests and for the demonstration. */

/** A request, as the model server gets it. */
export interface Asked {
  authorization: string | undefined;
  body: {
    model: string;
    messages: Message[];
    tools?: object[];
    /** Set when the answer is to be data. */
    response_format?: { json_schema: { name: string } };
  };
}

/** Status and body; without a reply the request stays unanswered. */
export type StandInReply = readonly [status: number, body: string] | undefined;

/** The reply of a model that says this; data becomes JSON. */
export const says = (answer: string | object): StandInReply => {
  const content = typeof answer === 'string' ? answer : JSON.stringify(answer);
  return [200, JSON.stringify({ choices: [{ message: { role: 'assistant', content } }] })];
};

export async function startStandIn(reply: (asked: Asked) => StandInReply | Promise<StandInReply>) {
  const server = createServer(async (request, response) => {
    const parts: Buffer[] = [];
    for await (const part of request) parts.push(part);
    const answer = await reply({
      authorization: request.headers.authorization,
      body: JSON.parse(Buffer.concat(parts).toString()),
    });
    if (answer) response.writeHead(answer[0], { 'Content-Type': 'application/json' }).end(answer[1]);
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    close(): void {
      server.closeAllConnections();
      server.close();
    },
  };
}

/** Prepared answers of the demonstration, by the name of the schema that an answer has to fit. */
const PREPARED: Record<string, object> = {};

/** Starts the model of the demonstration and gives its address. */
export async function demoModel(): Promise<string> {
  const { url } = await startStandIn(({ body }) => {
    const wanted = body.response_format?.json_schema.name;
    return says(wanted ? (PREPARED[wanted] ?? {}) : 'هذا رد معد مسبقاً للعرض. · This is a prepared reply of the demonstration.');
  });
  return url;
}
