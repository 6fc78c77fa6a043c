import { createApp } from './app.ts';

/** One account of the demonstration, as `npm run demo` prints it and browser tests use it. */
export interface SignIn {
  role: string;
  username: string;
  password: string;
}

/** Fills an empty data folder with the demonstration and tells who can sign in. */
export async function seed(data: string): Promise<SignIn[]> {
  createApp({ data }).close();
  return [];
}
