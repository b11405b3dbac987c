/* The inner side of `runInChildProcess`: what the script was given, and the way back. */

export const given = await new Promise((arrived) => process.once('message', arrived))

export const answer = (is) => process.send({ is })
