"""Proposals to trade, up to the start of the trade."""

import itertools

from core.area import Area, handles
from core.people import person, sender_of, sessions_of

REQUEST, PROPOSED, RESPONSE, RESULT, START_SESSION, CANCEL = 7701, 7702, 7703, 7704, 7705, 7706
ACCEPTED, NOT_LOGGED_ON = 0, 2


class Trading(Area):
    """The requests that wait for an answer, by their ids."""

    def start(self):
        self.ids = itertools.count(1)
        self.waiting = {}

    @handles(REQUEST)
    def on_request(self, request):
        user, other, trade_id = sender_of(request), person(request.fields.number(2)), next(self.ids)
        sessions = sessions_of(self.service, other)
        if not sessions:
            request.reply(RESULT, {1: NOT_LOGGED_ON, 2: trade_id, 3: other})
            return
        self.waiting[trade_id, other] = request
        for session in sessions:
            session.send(PROPOSED, {1: trade_id, 2: user, 3: self.service.personas.name_of(user)})

    @handles(RESPONSE)
    def on_response(self, answer):
        response, trade_id, other = answer.fields.number(1), answer.fields.number(2), sender_of(answer)
        if not (request := self.waiting.pop((trade_id, other), None)):
            return
        request.reply(RESULT, {1: response, 2: trade_id, 3: other})
        if response == ACCEPTED:
            request.session.send(START_SESSION, {1: other})
            answer.session.send(START_SESSION, {1: sender_of(request)})

    @handles(CANCEL)
    def on_cancel(self, cancel):
        pair = sender_of(cancel), person(cancel.fields.number(1))
        self.waiting = {key: each for key, each in self.waiting.items() if (sender_of(each), key[1]) != pair}
