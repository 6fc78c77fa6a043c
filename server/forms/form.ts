import { z } from 'zod';

/** Building blocks of forms. The compiler checks that a form matches the type of its record. */

export const text = z.string();
export const number = z.number();
export const flag = z.boolean();
/** A text, a number or a flag that may be missing. Pages take null for missing. */
export const maybe = { text: text.nullish(), number: number.nullish(), flag: flag.nullish() };

/** Optional values may also be null. */
type Taken<V> = undefined extends V ? V | null : V;

/** The schema of a field, if it accepts exactly the values that the type allows; otherwise `never`. */
type Part<V, P> = P extends z.ZodType<infer O> ? ([V] extends [O] ? ([O] extends [Taken<V>] ? P : never) : never) : never;

/**
 * The form of a record of type T. The compiler reports missing fields, including those that modules add to the type, and
 * schemas that don't match the field's type. At run time, unknown fields are accepted.
 */
export const formOf =
  <T>() =>
  <S extends Record<string, z.ZodType>>(
    shape: S & { [K in keyof T]-?: K extends keyof S ? Part<T[K], S[K]> : z.ZodType<Taken<T[K]>> },
  ): z.ZodType<T, T> =>
    z.looseObject(shape) as unknown as z.ZodType<T, T>;

/** A form that checks only the named fields of a type. Other code checks the rest, or does without it. */
export const partOf = <T>(shape: { [K in keyof T]?: z.ZodType }): z.ZodType<T, T> =>
  z.looseObject(shape) as unknown as z.ZodType<T, T>;
