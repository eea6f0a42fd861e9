import { z } from 'zod';
import { API_BODY_LIMIT, TOO_LARGE } from '../request-limit';

/**
 * A file as Base64, a data URL or its text: bounded by the request alone, and by whoever stores it. A text without a
 * `max` of its own gets the server's default of 100,000 characters, a list that of 1,000 items.
 */
export const fileText = z.string().max(API_BODY_LIMIT, TOO_LARGE);

/** A small picture as a data URL. Whoever stores it names the real limit; this one only keeps large files out. */
export const pictureText = z.string().max(4 * 1024 * 1024, 'That picture is too large.');
