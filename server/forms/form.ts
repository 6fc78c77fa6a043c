import { z } from 'zod';

/** The building blocks of forms that the compiler compares with the types of the records. */

export const text = z.string();
export const number = z.number();
export const flag = z.boolean();
/** A text, a number or a flag that may be missing. Pages take null for missing. */
export const maybe = { text: text.nullish(), number: number.nullish(), flag: flag.nullish() };

/** A value that T lets be missing may be null as well. */
type Taken<V> = undefined extends V ? V | null : V;

/** The part of a form for a field: it takes all that the type allows, and nothing else. */
type Part<V, P> = P extends z.ZodType<infer O> ? ([V] extends [O] ? ([O] extends [Taken<V>] ? P : never) : never) : never;

/**
 * The form of a record of type T. The compiler asks for every field, also for those that modules have added to the
 * type, and refuses a part that differs from the field's type. Fields that the type lacks pass.
 */
export const formOf =
  <T>() =>
  <S extends Record<string, z.ZodType>>(
    shape: S & { [K in keyof T]-?: K extends keyof S ? Part<T[K], S[K]> : z.ZodType<Taken<T[K]>> },
  ): z.ZodType<T> =>
    z.looseObject(shape) as unknown as z.ZodType<T>;
