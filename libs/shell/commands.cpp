#include "libs/shell/commands.h"

#include "libs/base/log.h"

namespace sorvek {

namespace {
    // Sends one answer back; an error if it goes without having been used.
    class Responder {
    public:
        Responder(Shell& shell, std::string_view command, std::move_only_function<void(CommandReply)> reply)
            : m_shell(shell)
            , m_command(command)
            , m_reply(std::move(reply))
        {
        }
        Responder(Responder&& other) noexcept
            : m_shell(other.m_shell)
            , m_command(other.m_command)
            , m_reply(std::exchange(other.m_reply, nullptr))
        {
        }
        ~Responder()
        {
            if (m_reply)
                (*this)(std::unexpected(fmt::format("Command {} ended without a reply", m_command)));
        }
        void operator()(CommandReply answer)
        {
            m_shell.post_to_main([reply = std::exchange(m_reply, nullptr), answer = std::move(answer)]() mutable {
                reply(std::move(answer));
            });
        }

    private:
        Shell& m_shell;
        std::string_view m_command;
        std::move_only_function<void(CommandReply)> m_reply;
    };

    void run_command(Shell& shell, Command const& command, Invocation const& invocation, Responder reply)
    {
        Command::Call call { shell, command, invocation.arguments, invocation.window };
        try {
            reply(command.run(call, command.handler));
        } catch (std::exception const& exception) {
            log_error("tarvo_app_lib::commands", "Exception in command {}: {}", command.name, exception.what());
        } catch (...) {
            log_error("tarvo_app_lib::commands", "Exception in command {}", command.name);
        }
    }
}

std::string camel_case(std::string_view snake_case)
{
    std::string text;
    bool after_underscore = false;
    for (auto const letter : snake_case) {
        if (letter != '_')
            text += after_underscore && letter >= 'a' && letter <= 'z' ? static_cast<char>(letter - 'a' + 'A') : letter;
        after_underscore = letter == '_';
    }
    return text;
}

Json const* Command::Call::next_value(bool may_be_missing)
{
    auto const key = command.all_arguments[next_argument++].key();
    auto const refuse = [&](std::string reason) {
        refuse_argument({ reason, reason });
        return nullptr;
    };
    if (!arguments) {
        return refuse(fmt::format(
            "command {} expected a value for key {} but the IPC call used a bytes payload", command.name, key));
    }
    if (!parsed)
        parsed = parse_json<Json>(*arguments);
    if (!*parsed)
        return refuse(parsed->error().log_message);
    auto const* const value = (*parsed)->find(key);
    if (!value && !may_be_missing)
        return refuse(fmt::format("command {} missing required key {}", command.name, key));
    return value;
}

void Command::Call::refuse_argument(ReadError const& error)
{
    auto const& argument = command.all_arguments[next_argument - 1];
    failure = fmt::format("invalid args `{}` for command `{}`: {}", argument.key(), command.name,
        argument.is_secret ? error.log_message : error.message);
}

void Command::Call::refuse_state(std::string_view key)
{
    failure = fmt::format("state not managed for field `{}` on command `{}`. You must call `.manage()` before using "
                          "this command",
        key, command.name);
}

CommandDispatcher::CommandDispatcher(Shell& shell, std::span<Command const> commands)
    : m_shell(shell)
{
    for (auto const& command : commands)
        m_commands.emplace(command.name, &command);
}

void CommandDispatcher::dispatch_invoke(Invocation invocation) const
{
    auto const found = m_commands.find(invocation.command);
    if (found == m_commands.end()) {
        Responder { m_shell, invocation.command, std::move(invocation.reply) }(
            std::unexpected(fmt::format("Command {} not found", invocation.command)));
        return;
    }
    auto const& command = *found->second;
    Responder reply { m_shell, command.name, std::move(invocation.reply) };
    if (!command.is_task)
        return run_command(m_shell, command, invocation, std::move(reply));
    m_shell.spawn([&shell = m_shell, &command, invocation = std::move(invocation), reply = std::move(reply)]() mutable {
        run_command(shell, command, invocation, std::move(reply));
    });
}

}
